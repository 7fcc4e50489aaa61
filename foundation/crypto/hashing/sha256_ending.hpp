#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane::crypto {

// SHA-256 of many inputs that differ in their last bytes only, as in a search for a nonce. What
// comes before the last block of 64 bytes is hashed once, so each further hash is one compression.
class Sha256Ending {
 public:
  // The bytes after the last whole block may be at most 55, because padding must fit behind them.
  explicit Sha256Ending(ByteView input);

  // The input's bytes after its last whole block. Change them between two hashes.
  std::span<std::uint8_t> ending() { return std::span(block_).first(ending_size_); }

  Id hash() const;

 private:
  std::array<std::uint32_t, 8> before_{};  // the state after the whole blocks
  std::array<std::uint8_t, 64> block_{};   // the ending with its padding
  std::size_t ending_size_;
};

}  // namespace korvane::crypto
