#pragma once

#include "node/sync/rounds/block_round.hpp"

namespace korvane::sync {

// Learns of the branch that a peer follows: back to where it leaves our chain, and then its bodies.
// `target` is the newest block of the peer. Asks at most `allowance` questions; the next search
// goes on where this one ends.
RoundResult<> discover_fork(peers::Peer& peer, const RoundContext& context, RequestIds& ids,
                            const peers::BlockPosition& target, std::uint32_t allowance);

}  // namespace korvane::sync
