#include "node/mesh/testing/signed_policy.hpp"

namespace korvane::mesh::policy {

namespace {

crypto::MlDsaKey key(std::uint8_t roster, std::uint8_t slot) {
  std::array<std::uint8_t, 32> seed{roster, slot};
  return crypto::MlDsaKey(seed);
}

}  // namespace

Signers::Signers(std::uint8_t number) : keys_{key(number, 0), key(number, 1), key(number, 2)} {
  for (std::size_t i = 0; i < keys_.size(); ++i) roster_.keys[i] = keys_[i].public_key();
}

Values Signers::values(const identity::PeerBinding& binding, std::uint64_t sequence) const {
  Values values;
  values.network = fixed_bytes<32>(ByteView(binding).first<32>());
  values.genesis = fixed_bytes<32>(ByteView(binding).subspan<32, 32>());
  values.roster = roster_.digest(values.network);
  values.sequence = sequence;
  return values;
}

Packet Signers::sign(Values values, std::array<std::uint8_t, 2> slots) const {
  const Id digest = values.signing_bytes();
  Packet packet{std::move(values), {}};
  for (std::size_t i = 0; i < slots.size(); ++i) {
    const auto signature =
        keys_[slots[i] % keys_.size()].sign("pelmira mesh network policy v1", digest, Id().bytes);
    packet.signatures[i] = {slots[i], to_hex(signature)};
  }
  return packet;
}

}  // namespace korvane::mesh::policy
