#pragma once

#include "node/runtime/service/node_thread.hpp"
#include "node/runtime/service/resident.hpp"

namespace korvane::runtime {

// What the node does for its chain ten times a second, under the owner lock. Fails once the chain
// cannot be read or written any more.
Result<> look_after_chain(Resident& node);
// And once a second, for the checkpoints that make its blocks final.
Result<> look_after_checkpoints(Resident& node);

// The node's clock, on the thread that has started the node: looks after the chain ten times a
// second and writes the status every two. Returns once the node is to stop, or with the reason why
// it cannot go on. `status_sequence` counts the status files.
Result<> run_main_loop(Resident& node, const NodeThread& network, std::uint64_t& status_sequence);

}  // namespace korvane::runtime
