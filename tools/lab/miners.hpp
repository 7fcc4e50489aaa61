#pragma once

#include "tests/harness/mining_network.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

// A network whose nodes make the blocks. It stops after so many further ones, or when the user or a
// full disk ends it.
struct MinersRun {
  std::string directory;
  harness::MiningNetwork::Kind kind;
  std::optional<std::uint64_t> blocks;
  std::uint64_t kills = 0;  // at random moments meanwhile
};
Result<> run_miners(const MinersRun& run);

}  // namespace korvane::lab
