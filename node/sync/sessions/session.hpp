#pragma once

#include "node/sync/network_status/network_status.hpp"
#include "node/sync/rounds/block_round.hpp"

namespace korvane::sync {

struct SessionContext {
  RoundContext round;
  NetworkStatus& status;  // of the node, which outlives all sessions
  Cancellation stop;      // of the node; ends the session too
};

// Keeps the node in step with an authenticated peer, one round after the other, until one of them
// ends the connection. The side that has dialled begins each round. Gives the code of the end.
std::string run_session(peers::Peer peer, bool initiator, const SessionContext& context);

}  // namespace korvane::sync
