#include "chain/proofs/profile/keys/verifying_keys.hpp"

#include "chain/proofs/profile/keys/key_record.hpp"
#include "foundation/crypto/hashing/sha2.hpp"

namespace korvane::proofs {
namespace {

const BuiltInKey& key_of(Relation relation, const std::array<BuiltInKey, 3>& keys) {
  return keys.at(static_cast<std::size_t>(relation) - 1);
}

}  // namespace

Result<Bytes> decode_hex(std::string_view text) {
  auto bytes = bytes_from_hex(text);
  if (!bytes) return fail("noncanonical frozen artifact hex");
  return *std::move(bytes);
}

Result<bool> has_hash(ByteView bytes, std::string_view expected_sha256) {
  const Bytes expected = KORVANE_TRY(decode_hex(expected_sha256));
  return equal(crypto::sha256(bytes), expected);
}

Result<Bytes> unsalted_key_bytes(Relation relation, const BuiltInKeys& keys) {
  const bool is_built_one = KORVANE_TRY(has_hash(bytes_of(keys.manifest), keys.manifest_sha256));
  if (!is_built_one) return fail("frozen native relation manifest authentication failed");
  return decode_hex(key_of(relation, keys.unsalted).hex);
}

Result<stark::VerifyingKey> load_key(const RelationInForce& relation, ByteView record,
                                     std::string_view expected_sha256) {
  const bool is_built_one = KORVANE_TRY(has_hash(record, expected_sha256));
  if (record.size() != KeyRecord::BYTES || !is_built_one) {
    return fail("frozen native public key authentication failed");
  }
  const KeyRecord read = KeyRecord::read(record.first<KeyRecord::BYTES>());
  if (!read.belongs_to(relation)) return fail("frozen native public key relation mismatch");
  if (!read.has_profile_of(relation)) return fail("frozen native public key profile mismatch");
  auto key = read.key();
  if (!key) return fail("noncanonical frozen preprocessing commitment");
  return *std::move(key);
}

Result<stark::VerifyingKey> load_unsalted_key(const RelationInForce& relation,
                                              const BuiltInKeys& keys) {
  const Bytes record = KORVANE_TRY(unsalted_key_bytes(relation.relation, keys));
  return load_key(relation, record, key_of(relation.relation, keys.unsalted).sha256);
}

Result<stark::VerifyingKey> load_salted_key(const RelationInForce& relation,
                                            const BuiltInKeys& keys) {
  const BuiltInKey& key = key_of(relation.relation, keys.salted);
  const Bytes record = KORVANE_TRY(decode_hex(key.hex));
  return load_key(relation, record, key.sha256);
}

}  // namespace korvane::proofs
