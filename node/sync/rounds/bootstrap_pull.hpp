#pragma once

#include "node/peers/exchanges/bootstrap_exchange.hpp"
#include "node/sync/rounds/conversation.hpp"

namespace korvane::sync {

// What a node without a chain asks one peer for, before the deadline and with a limited number of
// questions.
class BootstrapPull {
 public:
  // All of it outlives this.
  struct Session {
    peers::Peer& peer;
    RequestIds& ids;
    const Deadline& deadline;
  };
  BootstrapPull(const Session& session, std::uint64_t allowance)
      : session_(session), allowance_(allowance) {}

  // Nothing: the peer offers none, or not this one.
  RoundResult<std::optional<peers::BootstrapManifest>> manifest(const std::optional<Id>& offer);

  // Each is one question, and all go out before the first answer is read. Nothing: the peer has no
  // such block.
  RoundResult<std::vector<std::optional<ledger::Header>>> headers(
      std::span<const std::uint64_t> heights);
  // `take` gets each answer as it comes, with its place.
  RoundResult<> parts(
      std::span<const peers::BootstrapPart> parts,
      const std::function<void(std::size_t, peers::Answer<peers::BootstrapChunk>)>& take);

  // The caller has claimed the body from this peer.
  RoundResult<peers::FetchedBody> body(const ledger::Header& header, const peers::BodyClaim& claim);

  peers::Peer& peer() const { return session_.peer; }
  std::uint64_t allowance() const { return allowance_; }

 private:
  RoundResult<> check_time() const;
  // The number of the first of these questions.
  RoundResult<std::uint64_t> next_questions(std::uint64_t count);

  const Session session_;
  std::uint64_t allowance_;
};

// The peer does not serve now, as an error of the round.
std::unexpected<RoundError> busy_for(std::chrono::milliseconds pause);

}  // namespace korvane::sync
