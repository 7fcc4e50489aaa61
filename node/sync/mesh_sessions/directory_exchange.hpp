#pragma once

#include "node/peers/exchanges/peer.hpp"

namespace korvane::sync {

// The directory of short addresses, as peers pass it on: each has a short connection for it beside
// its session.
class DirectoryExchange {
 public:
  virtual ~DirectoryExchange() = default;

  // Both say false if the peer sent what no honest one has. Other trouble is nobody's fault.

  virtual bool fetch(peers::Peer& peer, const Cancellation& end) = 0;
  // `request` has opened the connection.
  virtual bool serve(peers::Peer& peer, std::uint64_t request, const Cancellation& end) = 0;

  // Whether this peer had more that is new than it could give at once.
  virtual bool has_more(const Id& peer) = 0;
};

}  // namespace korvane::sync
