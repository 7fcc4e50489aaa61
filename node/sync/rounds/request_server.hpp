#pragma once

#include "node/sync/rounds/round_error.hpp"

namespace korvane::sync {

// What this node and its mesh peers may agree on, beside checkpoints in ranges.
inline constexpr std::uint32_t MESH_FEATURES = peers::DIRECT_PUSH | peers::BUSY_REPLIES;

// Answers one request of a peer from the chain. Gives the number of bodies that were sent.
RoundResult<std::uint32_t> serve(peers::Peer& peer, const chain_driver::WithOwner& with_owner,
                                 const peers::ReceivedRequest& request);

}  // namespace korvane::sync
