#include "desktop/wallet/services/head.hpp"

#include "foundation/values/json/fields.hpp"
#include "foundation/values/json/json.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::wallet {

namespace {

constexpr std::uint64_t GREATEST_EXACT_NUMBER = (std::uint64_t{1} << 53) - 1;  // in JavaScript
constexpr std::uint64_t MOST_AGE_SECONDS = 300;
constexpr std::uint64_t MOST_AHEAD_SECONDS = 30;

bool is_of_these_minutes(const Head& head, std::uint64_t now_unix_seconds) {
  const std::uint64_t oldest = now_unix_seconds - std::min(now_unix_seconds, MOST_AGE_SECONDS);
  const std::uint64_t newest = saturating_add(now_unix_seconds, MOST_AHEAD_SECONDS);
  return head.published_unix_seconds >= oldest && head.published_unix_seconds <= newest;
}

}  // namespace

Result<Head> Head::decode(ByteView json) {
  const JsonValue value = KORVANE_TRY(parse_json(json, json.size()));
  auto fields = KORVANE_TRY(JsonFields::of_object(value));
  Head head;
  head.version = KORVANE_TRY(fields.number<std::uint8_t>("version"));
  head.network = KORVANE_TRY(fields.hex<32>("network"));
  head.genesis = KORVANE_TRY(fields.hex<32>("genesis"));
  head.rules = KORVANE_TRY(fields.hex<32>("rules"));
  head.profile = KORVANE_TRY(fields.hex<32>("profile"));
  head.fee_mode = KORVANE_TRY(fields.number<std::uint8_t>("fee_mode"));
  head.height = KORVANE_TRY(fields.u64("height"));
  head.tip = KORVANE_TRY(fields.hex<32>("tip"));
  head.published_unix_seconds = KORVANE_TRY(fields.u64("published_unix_seconds"));
  KORVANE_TRY(fields.finish());
  return head;
}

bool Head::well_formed() const {
  return height <= ledger::GREATEST_HEIGHT && fee_mode == 0 && version == 2 &&
         published_unix_seconds >= 1 && published_unix_seconds <= GREATEST_EXACT_NUMBER &&
         (height != 0 || tip == genesis);
}

bool Head::matches(const WalletScope& scope) const {
  return network == scope.network && genesis == scope.genesis;
}

Result<> validate_head(const WalletScope& scope, const Head& head, std::uint64_t now_unix_seconds,
                       std::uint64_t most_height) {
  if (!head.well_formed() || !head.matches(scope) || head.height > most_height ||
      !is_of_these_minutes(head, now_unix_seconds)) {
    return fail("Wallet head rejected.");
  }
  return {};
}

bool differs_in_time(const WalletScope& scope, const Head& head, std::uint64_t now_unix_seconds) {
  return head.well_formed() && head.matches(scope) && !is_of_these_minutes(head, now_unix_seconds);
}

Result<> check_previous(const std::optional<VerifiedHead>& previous, const Head& head) {
  if (!previous || head.height >= previous->height) return {};
  return fail("Wallet service disagrees with the previous verified head.");
}

}  // namespace korvane::wallet
