#pragma once

#include <cstdint>

namespace korvane::ledger {

// How a miner hashes with RandomX: with the whole data set of 2 GiB in memory, or slowly with its
// cache alone.
enum class MiningMode : std::uint8_t { fast, light };

}  // namespace korvane::ledger
