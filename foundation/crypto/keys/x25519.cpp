#include "foundation/crypto/keys/x25519.hpp"

#include "foundation/crypto/sodium.hpp"

namespace korvane::crypto {

X25519PublicKey x25519_public_key(std::span<const std::uint8_t, 32> secret) {
  prepare_sodium();
  X25519PublicKey key;
  crypto_scalarmult_base(key.data(), secret.data());
  return key;
}

std::optional<SecretArray<32>> x25519(std::span<const std::uint8_t, 32> secret,
                                      const X25519PublicKey& other) {
  prepare_sodium();
  SecretArray<32> shared;
  if (crypto_scalarmult(shared.data(), secret.data(), other.data()) != 0) return std::nullopt;
  return shared;
}

}  // namespace korvane::crypto
