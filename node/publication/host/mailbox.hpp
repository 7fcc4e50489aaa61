#pragma once

#include <deque>
#include <span>

#include "chain/ledger/checkpoints/packet.hpp"
#include "foundation/concurrency/limits/budget.hpp"
#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/time/clock.hpp"

namespace korvane::publication {

// Where sessions leave packets about checkpoints for the host, and take what it has to say. Any
// thread may use it, also while it holds the owner lock and that of the observer.
class CheckpointMailbox {
 public:
  explicit CheckpointMailbox(Budget budget,
                             std::shared_ptr<const Clock> clock = std::make_shared<SystemClock>())
      : budget_(std::move(budget)), clock_(std::move(clock)) {}

  // Takes a packet that the observer has accepted, with the bytes that are reserved for it on the
  // mailbox's budget. Without room for it, or known already, it is dropped: it comes again.
  Result<> enqueue(ledger::Incoming packet, Budget::Reservation reservation, bool mesh);

  struct Letter {
    ledger::Incoming packet;
    Id digest;
    // A vote of a mesh has come a long way and waits for its candidate.
    std::optional<Instant> mesh_vote_since;
    Budget::Reservation received, kept;
  };
  // For the host: at most three, of which one is a proposal and one a certificate. `candidate` is
  // what it collects votes for.
  Result<std::vector<Letter>> drain_for(const std::optional<ledger::Statement>& candidate);
  // These need not come again for a minute.
  Result<> acknowledge(std::span<const Id> digests);

  // What peers are offered from now on. At most three.
  Result<> publish(std::span<const ledger::Incoming> packets);
  // `restricted`: for a peer that knows only every sixth anchor.
  Result<std::vector<Bytes>> outgoing(bool restricted);

 private:
  struct Recent {
    Id digest;
    Instant acknowledged;
  };
  struct Inbox {
    std::deque<Letter> queued;
    std::deque<Recent> recent;
    std::optional<Budget::Reservation> replay_book;

    void expire(Instant now);
    bool knows(const ledger::Incoming& packet, const Id& digest) const;
  };
  struct Outbound {
    Bytes bytes;
    bool cadence_aligned = false;
  };
  struct Outbox {
    std::vector<Outbound> packets;
    Budget::Reservation book;
  };

  const Budget budget_;
  const std::shared_ptr<const Clock> clock_;
  Guarded<Inbox> inbox_;
  Guarded<Outbox> outbox_;
};

}  // namespace korvane::publication
