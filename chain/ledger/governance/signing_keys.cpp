#include "chain/ledger/governance/signing_keys.hpp"

#include "foundation/crypto/hashing/blake3.hpp"

namespace korvane::ledger {
namespace {

const crypto::HashContext ROSTER("pelmira zer2 checkpoint roster v1");

constexpr std::uint8_t VOTES_NEEDED = 2;

template <std::size_t N>
bool nonzero_and_distinct(const std::array<crypto::MlDsaPublicKey, N>& keys) {
  for (std::size_t i = 0; i < N; ++i) {
    if (keys[i] == crypto::MlDsaPublicKey{}) return false;
    for (std::size_t j = 0; j < i; ++j) {
      if (keys[i] == keys[j]) return false;
    }
  }
  return true;
}

}  // namespace

Id ActiveRoster::digest(const Id& network_id) const {
  ByteWriter writer(32 + 2 + BYTES);
  writer.bytes(network_id).u8(SLOTS).u8(VOTES_NEEDED);
  encode(writer);
  return ROSTER.hash(writer.view());
}

void ActiveRoster::encode(ByteWriter& writer) const {
  writer.u64(sequence).u64(activation_height);
  for (const auto& key : keys) writer.bytes(key);
}

Result<ActiveRoster> ActiveRoster::decode(ByteReader& reader) {
  ActiveRoster roster;
  roster.sequence = KORVANE_TRY(reader.u64());
  roster.activation_height = KORVANE_TRY(reader.u64());
  for (auto& key : roster.keys) key = KORVANE_TRY(reader.fixed<1952>());
  return roster;
}

Result<> check_owner_keys(const OwnerKeys& keys) {
  if (!nonzero_and_distinct(keys))
    return fail("governance owner keys must be nonzero and distinct");
  return {};
}

Result<> check_roster_keys(const ActiveRoster& roster) {
  if (!nonzero_and_distinct(roster.keys)) {
    return fail("checkpoint roster requires three nonzero distinct keys");
  }
  return {};
}

}  // namespace korvane::ledger
