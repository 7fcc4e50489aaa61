#pragma once

#include <deque>
#include <map>
#include <vector>

#include "foundation/concurrency/time/instant.hpp"
#include "node/peers/messages/control_messages.hpp"

namespace korvane::sync {

// What a peer has told on its body lane.
struct BodyTip {
  peers::BlockPosition tip;
  std::uint64_t lane = 0;  // the session on which it came
  bool pieces = false;     // both nodes exchange bodies in pieces
  std::uint8_t role = 0;   // of the peer

  // Miners and ordinary nodes keep recent blocks only.
  bool reaches(std::uint64_t height) const;
};

// Who can be asked for bodies: one tip for each body lane, and who is to be left alone for a while.
class BodySources {
 public:
  static constexpr std::size_t MOST_BUSY = 1024;

  const BodyTip* find(const Id& source) const;
  void observe(const Id& source, const BodyTip& tip) { tips_.insert_or_assign(source, tip); }
  // Only what came on this lane: the peer may have a newer one.
  void forget(const Id& source, std::uint64_t lane);

  void cool(const Id& source, const Id& block_id, Instant now, std::chrono::nanoseconds pause);
  // The source has answered that it does not have the body.
  void miss(const Id& source, const Id& block_id, Instant now);
  // Since when it has given no other answer.
  std::optional<Instant> missing_since(const Id& source, const Id& block_id) const;
  bool waits(const Id& source, const Id& block_id, Instant now) const;
  // Whoever waits for this block, in order.
  std::vector<Id> waiting_for(const Id& block_id, Instant now) const;

 private:
  struct Busy {
    Id source;
    Id block_id;
    Instant retry;
    std::optional<Instant> missing_since = {};
  };
  void replace(Busy busy, Instant now);
  std::map<Id, BodyTip> tips_;
  std::deque<Busy> busy_;
};

}  // namespace korvane::sync
