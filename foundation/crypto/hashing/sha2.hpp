#pragma once

#include "foundation/crypto/hashing/running_hash.hpp"

namespace korvane::crypto {

using Sha256 = RunningHash<HashKind::sha256, 32>;

inline Id sha256(std::initializer_list<ByteView> parts) {
  return hash_parts<HashKind::sha256, 32>(parts);
}
inline Id sha256(ByteView bytes) { return sha256({bytes}); }

}  // namespace korvane::crypto
