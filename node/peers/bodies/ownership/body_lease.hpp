#pragma once

#include <cstdint>
#include <optional>

#include "foundation/concurrency/limits/cancellation.hpp"
#include "node/peers/bodies/ownership/body_ownership.hpp"
#include "node/peers/channel/wire_watch.hpp"

namespace korvane::peers::body_ownership {

// The one download of a body that runs. It ends when this is destroyed. Several threads may use it.
class Lease {
 public:
  Lease(Lease&&) noexcept = default;
  Lease& operator=(Lease&&) = delete;
  ~Lease();

  const Key& key() const { return authorization_.key(); }
  const Authorization& authorization() const { return authorization_; }
  Instant deadline() const { return deadline_; }
  // Set when the download must end: the body arrived, another took over, the scope was closed.
  const Cancellation& cancellation() const { return cancel_; }

  // One question to one source. A body has eight in all.
  Outcome begin_query(const Id& source, Instant now) const;
  // Whether `count` more questions to the source would be granted.
  bool can_query(const Id& source, std::uint64_t count, Instant now) const;
  Outcome check_active(Instant now) const;
  // The how manieth source of the body this is, from 1. Nothing once the lease has ended.
  std::optional<std::uint64_t> source_ordinal(Instant now) const;
  // `received` of `total` bytes are there.
  Outcome received(std::uint64_t received, std::uint64_t total, Instant now) const;
  // The body is whole and right; nobody can take over any more.
  Outcome decoded(Instant now) const;
  // The body needs no further download, whatever happens.
  void mark_terminal() { terminal_ = true; }
  // This node could not take the body just then, for which its sources are not to blame. They may
  // send it again, and each time that this happens after a longer pause.
  void mark_unused(Instant now) { unused_ = now; }

 private:
  friend class Registry;
  friend class WireAccount;
  Lease(Authorization authorization, Cancellation cancel, Instant deadline,
        std::uint64_t generation)
      : authorization_(std::move(authorization)),
        cancel_(std::move(cancel)),
        deadline_(deadline),
        generation_(generation) {}
  std::optional<Outcome> ended(Instant now) const;

  Authorization authorization_;
  Cancellation cancel_;
  Instant deadline_;
  std::uint64_t generation_;
  bool terminal_ = false;
  std::optional<Instant> unused_;  // since when
};

// Counts what a download moves over the wire against the limit for all downloads.
class WireAccount final : public peers::WireAccount {
 public:
  explicit WireAccount(const Lease& lease);

  Outcome outcome(std::uint64_t bytes, Instant now) const;
  bool check(std::uint64_t bytes, Instant now) const override {
    return outcome(bytes, now) == Outcome::granted;
  }
  bool reserve(std::uint64_t bytes, Instant now) override;
  bool finish(std::uint64_t reserved, std::uint64_t used) override;

 private:
  Authorization authorization_;
  Cancellation cancel_;
  std::uint64_t generation_;
};

}  // namespace korvane::peers::body_ownership
