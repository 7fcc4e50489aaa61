#pragma once

#include "node/sync/rounds/round_error.hpp"

namespace korvane::sync {

// Answers one request of a peer from the chain. Gives the number of bodies that were sent.
RoundResult<std::uint32_t> serve(peers::Peer& peer, const chain_driver::WithOwner& with_owner,
                                 const peers::ReceivedRequest& request);

}  // namespace korvane::sync
