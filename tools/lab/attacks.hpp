#pragma once

#include "tests/harness/node_network.hpp"

namespace korvane::lab {

bool is_round_attack(const std::string& name);

// Strangers come into the first node as peers of a mesh, while blocks arrive as before. The
// attacks:
//   work    tells of blocks whose target is wrong
//   body    sends something else than the bodies of his blocks
//   reader  40 of them ask for bodies and hardly read
Result<> show_attack(harness::NodeNetwork& network, const std::string& attack);

}  // namespace korvane::lab
