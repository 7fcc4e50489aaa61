#pragma once

#include "foundation/crypto/hashing/running_hash.hpp"

namespace korvane::crypto {

inline Id sha3_256(ByteView bytes) { return hash_parts<HashKind::sha3_256, 32>({bytes}); }

// With the padding from before SHA-3 became a standard.
inline Id keccak_256(ByteView bytes) { return hash_parts<HashKind::keccak_256, 32>({bytes}); }

// A hash of any length, taken piece by piece. After the first piece no more input may follow.
class Shake256 {
 public:
  Shake256& update(ByteView more) {
    state_.update(more);
    return *this;
  }
  void squeeze(std::span<std::uint8_t> out) { state_.squeeze(out); }

 private:
  HashState state_{HashKind::shake256};
};

}  // namespace korvane::crypto
