#pragma once

#include "node/sync/lanes/lane_session.hpp"
#include "node/sync/network_status/network_status.hpp"
#include "node/sync/rounds/block_round.hpp"

namespace korvane::sync {

struct SessionContext {
  RoundContext round;
  NetworkStatus& status;     // of the node, which outlives all sessions
  const LaneContext& lanes;  // the same
  Cancellation stop;         // of the node; ends the session too
};

// Keeps the node in step with an authenticated peer, one round after the other, until one of them
// ends the connection. The side that has dialled begins each round. Gives the code of the end.
std::string run_session(peers::Peer peer, bool initiator, const SessionContext& context);

// What a peer that has dialled this node wants of the connection: a session, or a lane beside one.
std::string run_accepted(peers::Peer peer, const SessionContext& context);
std::string run_dialled_lane(peers::Peer peer, peers::LaneKind kind, const SessionContext& context);

}  // namespace korvane::sync
