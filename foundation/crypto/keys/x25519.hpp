#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/bytes/secret.hpp"

namespace korvane::crypto {

using X25519PublicKey = FixedBytes<32>;

X25519PublicKey x25519_public_key(std::span<const std::uint8_t, 32> secret);

// The secret that both sides share. None when the other side's key would make it all zeros.
std::optional<SecretArray<32>> x25519(std::span<const std::uint8_t, 32> secret,
                                      const X25519PublicKey& other);

}  // namespace korvane::crypto
