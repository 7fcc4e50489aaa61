#pragma once

#include "node/sync/rounds/conversation.hpp"

namespace korvane::sync {

enum class SearchFor : std::uint8_t {
  better_chain,
  checkpoint,        // only the last headers that lead to it
  certified_branch,  // all of it, whatever its work
};

// Learns of the branch that a peer follows: back to where it leaves our chain, and then its bodies.
// `target` is a block of it. Asks at most `allowance` questions, and takes them off. False: none
// are left, and the next search goes on where this one ends.
RoundResult<bool> discover_fork(Conversation& session, const BlockPosition& target,
                                std::uint32_t& allowance, SearchFor purpose);

}  // namespace korvane::sync
