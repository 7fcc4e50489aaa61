#include "desktop/wallet/payments/other_payments.hpp"

#include <algorithm>

#include "desktop/wallet/records/batch_record.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::wallet {
namespace {

constexpr std::string_view REPLAN = "payment-replan";
constexpr std::string_view FOREGROUND = "payment-foreground-";
constexpr std::string_view CONSOLIDATION = "payment-consolidation-";
constexpr std::string_view REPLAN_LABEL = "pelmira desktop wallet foreground replan v1";

// A replan: magic; the batch; 32 bytes that are not read here; length of the first part, u32,
// big-endian; two parts.
constexpr std::string_view REPLAN_MAGIC = "PM2FGR01";
constexpr std::size_t REPLAN_HEAD = 76;
constexpr std::size_t LENGTH_AT = 72;
constexpr std::size_t MOST_FIRST = 4'194'304;
constexpr std::size_t MOST_SECOND = 4'194'608;

// Ignores case.
bool begins_with(std::string_view name, std::string_view prefix) {
  const auto lower = [](char letter) {
    return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
  };
  return name.size() >= prefix.size() &&
         std::ranges::equal(name.substr(0, prefix.size()), prefix, {}, lower, lower);
}

Result<bool> has_record_prefix(const WalletFolder& folder, std::string_view prefix) {
  bool found = false;
  const std::string wanted = folder.file_name(prefix);
  KORVANE_TRY(map_error(folder.directory().each_name([&](const std::string& name) {
    found = found || begins_with(name, wanted);
    return system::FileResult<>{};
  }),
                        file_error));
  return found;
}

}  // namespace

Result<bool> payments_allowed(const WalletFolder& folder) {
  for (const std::string_view record :
       {"payment-coordination", "payment-fee-policy", "payment-consolidations",
        "payment-released-consolidations", "payment-replan"}) {
    const bool present = KORVANE_TRY(folder.has(record));
    if (present) return false;
  }
  for (const std::string_view prefix : {FOREGROUND, CONSOLIDATION}) {
    const bool present = KORVANE_TRY(has_record_prefix(folder, prefix));
    if (present) return false;
  }
  return true;
}

Result<bool> has_foreground_replan(const WalletFolder& folder) { return folder.has(REPLAN); }

Result<> require_no_foreground_replan(const WalletFolder& folder) {
  const bool present = KORVANE_TRY(has_foreground_replan(folder));
  if (present) return fail("A foreground replan requires recovery before spending.");
  return {};
}

Result<bool> has_staged_foreground_payment(const SealedRecords& records, const Id& batch) {
  constexpr std::size_t MOST = REPLAN_HEAD + MOST_FIRST + MOST_SECOND;
  auto sealed = KORVANE_TRY(records.folder().read(REPLAN, MOST + SEALED_OVERHEAD));
  if (!sealed) return false;
  RecordKey key = records.key(BATCH_INDEX.label);
  const ByteView label = bytes_of(REPLAN_LABEL);
  key.info.insert(key.info.begin(), label.begin(), label.end());
  const SecretBytes replan = KORVANE_TRY(open_record(key, *std::move(sealed)));
  const ByteView bytes = replan;
  if (bytes.size() < REPLAN_HEAD) return fail("Invalid foreground replan header.");
  if (text_of(bytes.first(REPLAN_MAGIC.size())) != REPLAN_MAGIC) {
    return fail("Invalid foreground replan version.");
  }
  const std::size_t first = load_be<std::uint32_t>(bytes.data() + LENGTH_AT);
  const std::size_t both = bytes.size() - REPLAN_HEAD;
  if (both < first) return fail("Truncated foreground replan.");
  if (first == 0 || first > MOST_FIRST || both == first || both - first > MOST_SECOND) {
    return fail("Invalid foreground replan payload sizes.");
  }
  return equal(bytes.subspan(REPLAN_MAGIC.size(), Id::size()), batch);
}

}  // namespace korvane::wallet
