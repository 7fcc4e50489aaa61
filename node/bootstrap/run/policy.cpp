#include "node/bootstrap/run/policy.hpp"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "foundation/values/json/json.hpp"

namespace korvane::bootstrap {

namespace {

constexpr std::size_t MOST_DIGITS = 155;  // digits of the greatest number below 2^512

bool all_digits(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

const JsonValue& member(const JsonValue& file, std::string_view key) {
  static const JsonValue missing;
  const JsonValue* const value = file.find(key);
  return value == nullptr ? missing : *value;
}

Result<U512> work_floor(const JsonValue& value) {
  const auto digits = value.text();
  if (!digits) return fail("explicit nonzero work floor required");
  if (digits->size() > MOST_DIGITS || digits->starts_with('0') || !all_digits(*digits)) {
    return fail("canonical nonzero decimal work floor required");
  }
  U512 floor;
  for (const char digit : *digits) {
    const auto tenfold = checked_mul(floor, 10);
    const auto next = tenfold ? checked_add(*tenfold, U512(static_cast<std::uint64_t>(digit - '0')))
                              : std::nullopt;
    if (!next) return fail("signed bootstrap work floor overflow");
    floor = *next;
  }
  return floor;
}

Result<std::uint64_t> decimal(const JsonValue& value) {
  const auto digits = value.text();
  if (!digits) return fail("bootstrap byte and work bounds require decimal strings");
  if (!all_digits(*digits) || (digits->size() > 1 && digits->starts_with('0'))) {
    return fail("canonical decimal bootstrap bound required");
  }
  std::uint64_t number = 0;
  const auto end = std::from_chars(digits->data(), digits->data() + digits->size(), number);
  if (end.ec != std::errc()) return fail("bootstrap decimal bound overflow");
  return number;
}

Result<std::uint64_t> count(const JsonValue& value, std::uint64_t least, std::uint64_t most,
                            std::string_view refused) {
  const auto number = value.u64(most);
  if (!number || *number < least) return fail(std::string(refused));
  return *number;
}

}  // namespace

Result<SignedBootstrapPolicy> SignedBootstrapPolicy::decode(ByteView json) {
  const JsonValue file =
      KORVANE_TRY(or_text(parse_json(json, MOST_FILE_BYTES), "signed bootstrap policy malformed"));
  const JsonObject* const members = file.object();
  if (members == nullptr || members->size() != 6 || member(file, "version").u64() != 1) {
    return fail("explicit versioned signed bootstrap policy required");
  }
  SignedBootstrapPolicy policy;
  policy.work_floor = KORVANE_TRY(bootstrap::work_floor(member(file, "work_floor")));
  policy.max_headers = KORVANE_TRY(count(member(file, "max_headers"), LEAST_HEADERS, MOST_HEADERS,
                                         "signed bootstrap header cap rejected"));
  policy.max_payload_bytes = KORVANE_TRY(decimal(member(file, "max_payload_bytes")));
  policy.max_rounds = KORVANE_TRY(
      count(member(file, "max_rounds"), 1, MOST_ROUNDS, "signed bootstrap round cap rejected"));
  policy.max_seconds = KORVANE_TRY(
      count(member(file, "max_seconds"), 1, MOST_SECONDS, "signed bootstrap elapsed cap rejected"));
  if (policy.max_payload_bytes == 0 || policy.max_payload_bytes > MOST_PAYLOAD) {
    return fail("signed bootstrap payload or work floor rejected");
  }
  return policy;
}

}  // namespace korvane::bootstrap
