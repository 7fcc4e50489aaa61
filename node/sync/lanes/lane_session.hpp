#pragma once

#include "node/sync/lanes/lane.hpp"

namespace korvane::sync {

// Runs one lane to its end. `opening` is the request by which the peer has opened it; nothing: this
// node has dialled. False: one of the two does not want it. `end` is the flag of its connection.
Result<bool> lane_session(peers::Peer& peer, const LaneContext& context, peers::LaneKind kind,
                          std::optional<std::uint64_t> opening, const Cancellation& end);

// The lane that a first request opens, if it does.
std::optional<peers::LaneKind> opened_lane(const peers::ReceivedRequest& request);

}  // namespace korvane::sync
