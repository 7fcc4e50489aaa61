#pragma once

#include "foundation/crypto/hashing/running_hash.hpp"

namespace korvane::crypto {

using Blake2b = RunningHash<HashKind::blake2b_512, 64>;

}  // namespace korvane::crypto
