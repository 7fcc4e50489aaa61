#pragma once

#include "node/runtime/service/node_thread.hpp"
#include "node/runtime/service/resident.hpp"

namespace korvane::runtime {

// The node's clock, on the thread that has started the node: looks after the chain ten times a
// second and writes the status every two. Returns once the node is to stop, or with the reason why
// it cannot go on. `status_sequence` counts the status files.
Result<> run_main_loop(Resident& node, const NodeThread& network, std::uint64_t& status_sequence);

}  // namespace korvane::runtime
