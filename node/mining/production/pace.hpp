#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace korvane::mining {

// The time between blocks on networks where any hash is enough, as in laboratories. Whoever has
// found one lately lets the others go first, so that two seldom find one at the same time.
struct Pace {
  std::chrono::milliseconds least{15'000};
  std::chrono::milliseconds turn{8'000};  // longer than a block takes to the other miners

  // How long a miner waits behind a block. `age`: how many have come since his own last one.
  std::chrono::milliseconds pause(std::uint64_t age) const {
    constexpr std::uint64_t TURNS = 3;
    return least + turn * (TURNS - std::min(age, TURNS));
  }
};

}  // namespace korvane::mining
