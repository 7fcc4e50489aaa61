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
    const peers::body_ownership::Registry& bodies;
    const peers::body_ownership::Scope& body_scope;
  };
  BootstrapPull(const Session& session, std::uint64_t allowance)
      : session_(session), allowance_(allowance) {}

  RoundResult<std::optional<ledger::Header>> header(std::uint64_t height);
  // By its id where the peer understands that.
  RoundResult<std::optional<ledger::Header>> bootstrap_header_for_id(const BlockPosition& block);

  // Nothing: the peer does not offer it.
  RoundResult<std::optional<peers::BootstrapChunk>> chunk(
      const peers::bootstrap::ChunkRequest& request);
  RoundResult<peers::Answer<peers::BootstrapChunk>> range(
      const peers::bootstrap::RangeRequest& request);

  RoundResult<peers::body_ownership::Authorization> authorize_body(const ledger::Header& header);
  RoundResult<peers::FetchedBody> body_authorized(
      const ledger::Header& header, const peers::body_ownership::Authorization& authorization);

  std::uint64_t allowance() const { return allowance_; }

 private:
  RoundResult<> check_time() const;
  // The number of the next question.
  RoundResult<std::uint64_t> next_question();

  const Session session_;
  std::uint64_t allowance_;
};

}  // namespace korvane::sync
