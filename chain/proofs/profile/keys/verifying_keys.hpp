#pragma once

#include <array>
#include <string_view>

#include "chain/proofs/profile/relations.hpp"
#include "chain/stark/prover/verifier.hpp"
#include "foundation/values/errors/result.hpp"

// The verifying keys, which are made once and built into the programs. They are never derived from
// what a peer sends. `korvane-proving-keys` makes them; a test makes them again and compares.
namespace korvane::proofs {

struct BuiltInKey {
  std::string_view hex;     // a KeyRecord
  std::string_view sha256;  // SHA-256 of the record, in hex
};

// The keys of all relations in force, in their order.
struct BuiltInKeys {
  std::string_view manifest;  // JSON that describes the unsalted keys
  std::string_view manifest_sha256;
  std::array<BuiltInKey, 3> unsalted;  // for proofs without salts
  std::array<BuiltInKey, 3> salted;    // for the proofs of a network
};
extern const BuiltInKeys BUILT_IN_KEYS;

Result<Bytes> decode_hex(std::string_view text);
Result<bool> has_hash(ByteView bytes, std::string_view expected_sha256);

// Returns the record of an unsalted key. Fails unless the manifest is the built-in one.
Result<Bytes> unsalted_key_bytes(Relation relation, const BuiltInKeys& keys = BUILT_IN_KEYS);

Result<stark::VerifyingKey> load_key(const RelationInForce& relation, ByteView record,
                                     std::string_view expected_sha256);

Result<stark::VerifyingKey> load_unsalted_key(const RelationInForce& relation,
                                              const BuiltInKeys& keys = BUILT_IN_KEYS);
Result<stark::VerifyingKey> load_salted_key(const RelationInForce& relation,
                                            const BuiltInKeys& keys = BUILT_IN_KEYS);

}  // namespace korvane::proofs
