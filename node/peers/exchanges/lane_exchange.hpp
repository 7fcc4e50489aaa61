#pragma once

#include <span>
#include <vector>

#include "node/peers/exchanges/peer.hpp"

// Lanes: further sessions of the same two nodes, each for one purpose.
namespace korvane::peers {

Reply<bool> probe_lanes(Peer& peer, std::uint64_t id);  // asks the peer only once
Reply<> send_lane_capabilities(Peer& peer, std::uint64_t id, bool enabled);
Reply<bool> open_lane(Peer& peer, std::uint64_t id, LaneKind kind);  // false if the peer declines
Reply<> answer_lane(Peer& peer, std::uint64_t id, LaneKind kind, bool accepted);

struct HeaderBatch {
  std::uint64_t id = 0;
  std::vector<ledger::Header> headers;
  std::vector<Announcement> announcements;  // if the peer sends these, `headers` is empty
};
Reply<> send_headers(Peer& peer, std::uint64_t id, std::span<const ledger::Header> headers);
Reply<HeaderBatch> receive_headers(Peer& peer);

}  // namespace korvane::peers
