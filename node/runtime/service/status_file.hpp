#pragma once

#include "node/runtime/service/resident.hpp"

namespace korvane::runtime {

// Writes "service-status.json", by which others see how the node is: whole at every moment, with
// the phase, the newest block, the peers, and whether the node is "ready" or why not. `sequence`
// counts these files. When the chain cannot be read, a short one says that.
Result<> export_status(Resident& node, Phase phase, std::uint64_t sequence);

}  // namespace korvane::runtime
