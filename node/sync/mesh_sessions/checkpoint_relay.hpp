#pragma once

#include <deque>
#include <vector>

#include "chain/ledger/checkpoints/packet.hpp"
#include "foundation/concurrency/limits/budget.hpp"
#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/time/instant.hpp"

namespace korvane::sync {

// Sound packets about checkpoints that mesh peers have sent: for ten minutes the others hear them
// too.
class CheckpointRelay {
 public:
  static constexpr std::size_t MOST_PACKETS = 12;

  // Without room it keeps nothing.
  Result<> save(const ledger::Incoming& packet, const Budget& budget, Instant now);

  // What to send to one peer: at most three packets, the node's own ones first. Where there are
  // more, `cursor`, which belongs to the session, lets each have its turn.
  Result<std::vector<Bytes>> merge(std::vector<Bytes> outgoing, const Id& roster_digest,
                                   std::uint64_t& cursor, Instant now);

 private:
  struct Entry {
    Bytes bytes;
    Instant saved;
    Budget::Reservation book;
    Id key;
    Id roster_digest;
  };
  static void expire(std::deque<Entry>& entries, Instant now);

  Guarded<std::deque<Entry>> entries_;
};

}  // namespace korvane::sync
