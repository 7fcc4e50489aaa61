#include "desktop/wallet/records/verified_head.hpp"

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::wallet {
namespace {

constexpr RecordKind VERIFIED_HEAD{"verified-head",
                                   "pelmira isolated desktop verified wallet head v1", 40};
constexpr std::string_view INVALID = "Invalid saved wallet head.";

}  // namespace

Result<std::optional<VerifiedHead>> load_verified_head(const SealedRecords& records) {
  auto sealed = KORVANE_TRY(records.folder().read(VERIFIED_HEAD.name, 4096));
  if (!sealed) return std::nullopt;
  if (sealed->size() != VERIFIED_HEAD.most + SEALED_OVERHEAD) return fail(std::string(INVALID));
  const auto plain = KORVANE_TRY(open_record(records.key(VERIFIED_HEAD.label), *std::move(sealed)));
  ByteReader reader(plain, INVALID);
  VerifiedHead head;
  head.height = KORVANE_TRY(reader.u64());
  head.tip = KORVANE_TRY(reader.fixed<32>());
  return head;
}

Result<> save_verified_head(const SealedRecords& records, const VerifiedHead& head) {
  ByteWriter plain;
  plain.u64(head.height).bytes(head.tip);
  return records.save(VERIFIED_HEAD, {plain.view()});
}

}  // namespace korvane::wallet
