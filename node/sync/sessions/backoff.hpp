#pragma once

#include <map>

#include "node/sync/sessions/peer_worker.hpp"

namespace korvane::sync {

// When to dial a peer again.
class Backoff {
 public:
  struct Pause {
    Instant retry;
    std::uint32_t failures = 0;  // one after the other
  };

  bool waits(const Target& target, Instant now) const;
  bool has(const Target& target) const { return pauses_.contains(target); }
  void pause(const Target& target, Instant until) { pauses_[target].retry = until; }
  // 1 s, or up to 48 s for who fails again and again. Lanes begin anew behind a session that was of
  // use.
  const Pause& note_end(const Target& target, bool useful, Instant now);
  // Forgets what is long over.
  void prune(Instant now);

 private:
  std::map<Target, Pause> pauses_;
};

}  // namespace korvane::sync
