#include "chain/proofs/proving/issuance_verifier.hpp"

#include "chain/proofs/profile/keys/key_record.hpp"
#include "foundation/crypto/hashing/sha2.hpp"

namespace korvane::proofs {
namespace {

Result<Bytes> unhex(std::string_view text) {
  auto bytes = bytes_from_hex(text);
  if (!bytes) return fail("issuance key hex");
  return *std::move(bytes);
}

}  // namespace

Result<IssuanceVerifier> IssuanceVerifier::create(WorkerPool& pool, const BuiltInKeys& keys) {
  const BuiltInKey& built_in = keys.unsalted.back();
  const Bytes record = KORVANE_TRY(unhex(built_in.hex));
  if (record.size() != KeyRecord::BYTES) return fail("issuance trusted key authentication");
  const Bytes digest = KORVANE_TRY(unhex(built_in.sha256));
  if (!equal(crypto::sha256(record), digest)) return fail("issuance trusted key authentication");
  const KeyRecord read = KeyRecord::read(ByteView(record).first<KeyRecord::BYTES>());
  if (!read.belongs_to(ISSUANCE_IN_FORCE) || !read.has_profile_of(ISSUANCE_IN_FORCE)) {
    return fail("issuance trusted profile mismatch");
  }
  auto key = read.key();
  if (!key) return fail("issuance key field encoding");
  return IssuanceVerifier(KORVANE_TRY(UnsaltedRelation::create(
      ISSUANCE_IN_FORCE, *std::move(key), "issuance trusted AIR dimensions", pool)));
}

}  // namespace korvane::proofs
