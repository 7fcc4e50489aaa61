#pragma once

#include "foundation/values/bytes/bytes.hpp"

namespace korvane::miner {

// SHA-256 of the node's program that the build lays beside this one. Only programs that link
// `korvane_shipped_node` have it.
extern const Id SHIPPED_NODE_DIGEST;

}  // namespace korvane::miner
