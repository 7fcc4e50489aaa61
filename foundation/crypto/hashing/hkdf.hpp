#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::crypto {

// HKDF-SHA-256. `hkdf_extract` draws a key from input that need not be uniform, `hkdf_expand` makes
// any number of independent keys from that key, each with its own `info`.
SecretArray<32> hkdf_extract(ByteView salt, std::initializer_list<ByteView> input);
SecretArray<32> hkdf_expand(std::span<const std::uint8_t, 32> key, ByteView info);

// Runs `hkdf_extract` and `hkdf_expand`.
SecretArray<32> hkdf(ByteView salt, ByteView input, ByteView info);

}  // namespace korvane::crypto
