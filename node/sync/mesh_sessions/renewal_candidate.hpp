#pragma once

#include <functional>

#include "foundation/concurrency/limits/cancellation.hpp"
#include "node/peers/exchanges/peer.hpp"

namespace korvane::sync {

// Whether a peer's machine has been there in the last seconds, however busy the peer is. Any thread
// may ask. None: nobody knows.
using IsThere = std::function<bool()>;

// A connection that waits to take the place of a session's.
struct RenewalCandidate {
  static constexpr std::chrono::seconds LIFE{120};

  peers::Peer peer;
  Instant created;
  Cancellation end;  // of this connection
  FixedBytes<32> token;  // by which both sides know it
  IsThere is_there = {};

  bool live(Instant now) const { return !end.cancelled() && elapsed(created, now) < LIFE; }
};

}  // namespace korvane::sync
