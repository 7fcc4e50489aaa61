#pragma once

#include "node/identity/native_identity.hpp"

namespace korvane::identity {

// The binding of a test network. Each number means another network.
inline PeerBinding test_binding(std::uint8_t number = 1) {
  PeerBinding binding;
  binding.bytes.fill(number);
  return binding;
}

// A node with fixed keys. Each number means another node.
inline NativeIdentity test_identity(std::uint8_t number,
                                    const PeerBinding& binding = test_binding()) {
  std::array<std::uint8_t, 32> seed{};
  seed.fill(number);
  auto other = seed;
  other[0] ^= 0x80;
  return NativeIdentity::from_seeds(binding, seed, other);
}

}  // namespace korvane::identity
