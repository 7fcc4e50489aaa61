#pragma once

#include <cstdint>

#include "chain/ledger/headers/header.hpp"
#include "foundation/values/numbers/wide.hpp"

namespace korvane::ledger {

// How many hashes a block with this target takes on average: floor(2^256 / (target + 1)). The work
// of a chain is the sum over its blocks after the genesis.
U512 block_work(const WorkTarget& target);

// Seconds that a chain must run late for its target to double.
constexpr std::uint64_t half_life(bool short_half_life) { return short_half_life ? 3600 : 14400; }

// The target of the next block. It depends on how far the parent's time lies from the time that a
// chain of even spacing would have reached: each half-life late doubles the target, each half-life
// early halves it. The anchor is the genesis, so `blocks_since_anchor` is the parent's height.
//
// Nodes must agree on every bit. The exponent is truncated toward zero and its whole part is
// floored; the three terms of the factor are floored one by one.
WorkTarget asert_target_with_half_life(const WorkTarget& anchor_target,
                                       std::uint64_t anchor_timestamp, std::uint64_t spacing,
                                       std::uint64_t blocks_since_anchor,
                                       std::uint64_t parent_timestamp, bool short_half_life);

}  // namespace korvane::ledger
