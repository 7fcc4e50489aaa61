#pragma once

#include <map>

#include "node/sync/sessions/peer_worker.hpp"

namespace korvane::sync {

// When to dial a peer again.
class Backoff {
 public:
  struct Pause {
    Instant retry;
    std::uint32_t failures = 0;  // failures in a row
  };

  bool is_waiting(const Target& target, Instant now) const;
  bool has_pause(const Target& target) const { return pauses_.contains(target); }
  void pause(const Target& target, Instant until) { pauses_[target].retry = until; }
  // Records the end of a connection. Pauses for 1 s, or up to 48 s after repeated failures. A
  // useful session clears the pauses of its lanes.
  const Pause& note_end(const Target& target, bool useful, Instant now);
  // Forgets old pauses.
  void prune(Instant now);

 private:
  std::map<Target, Pause> pauses_;
};

}  // namespace korvane::sync
