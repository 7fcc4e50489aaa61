#pragma once

#include "foundation/concurrency/limits/cancellation.hpp"
#include "node/peers/exchanges/peer.hpp"

namespace korvane::sync {

// A connection that waits to take the place of a session's.
struct RenewalCandidate {
  static constexpr std::chrono::seconds LIFE{120};

  peers::Peer peer;
  Instant created;
  Cancellation end;  // of this connection
  FixedBytes<32> token;  // by which both sides know it

  bool live(Instant now) const { return !end.cancelled() && elapsed(created, now) < LIFE; }
};

}  // namespace korvane::sync
