#include "node/sync/rounds/bootstrap_pull.hpp"

#include "node/peers/exchanges/header_exchange.hpp"
#include "node/peers/exchanges/upload_exchange.hpp"
#include "node/peers/limits.hpp"

namespace korvane::sync {

using peers::BootstrapChunk;
using peers::Code;
using peers::body_ownership::Authorization;
using peers::body_ownership::Outcome;

namespace {

std::unexpected<RoundError> refused(Outcome outcome) {
  switch (outcome) {
    case Outcome::capacity:
    case Outcome::query_limit:
      return round_fail(RoundError::Kind::request_limit);
    default:
      return std::unexpected(RoundError::of(Code::interrupted));
  }
}

std::unexpected<RoundError> busy_for(std::chrono::milliseconds pause) {
  RoundError error = round_fail(RoundError::Kind::peer_busy).error();
  error.busy = pause;
  return std::unexpected(std::move(error));
}

}  // namespace

RoundResult<> BootstrapPull::check_time() const {
  return in_round(peers::reply(session_.deadline.check()));
}

RoundResult<std::uint64_t> BootstrapPull::next_question() {
  KORVANE_TRY(check_time());
  if (allowance_ == 0) return round_fail(RoundError::Kind::request_limit);
  --allowance_;
  return session_.ids.next();
}

RoundResult<std::optional<ledger::Header>> BootstrapPull::header(std::uint64_t height) {
  const std::uint64_t question = KORVANE_TRY(next_question());
  auto header = KORVANE_TRY(in_round(fetch_header(session_.peer, question, height)));
  KORVANE_TRY(check_time());
  return header;
}

RoundResult<std::optional<ledger::Header>> BootstrapPull::bootstrap_header_for_id(
    const BlockPosition& block) {
  const auto& exact = session_.peer.facts.exact_blocks;
  // The question whether he understands it must not be the last one.
  if (!exact && allowance_ > 1) {
    const std::uint64_t question = KORVANE_TRY(next_question());
    KORVANE_TRY(in_round(probe_exact_blocks(session_.peer, question)));
  }
  if (exact != true) return header(block.height);
  const std::uint64_t question = KORVANE_TRY(next_question());
  auto header = KORVANE_TRY(in_round(fetch_header_by_id(session_.peer, question, block)));
  KORVANE_TRY(check_time());
  return header;
}

RoundResult<std::optional<BootstrapChunk>> BootstrapPull::chunk(
    const peers::bootstrap::ChunkRequest& request) {
  const std::uint64_t question = KORVANE_TRY(next_question());
  auto answer = KORVANE_TRY(
      in_round(fetch_bootstrap_chunk_before(session_.peer, question, request, session_.deadline)));
  if (const auto* busy = std::get_if<peers::Busy>(&answer)) return busy_for(busy->retry);
  if (auto* chunk = std::get_if<BootstrapChunk>(&answer)) return std::move(*chunk);
  return std::nullopt;
}

RoundResult<peers::Answer<BootstrapChunk>> BootstrapPull::range(
    const peers::bootstrap::RangeRequest& request) {
  const std::uint64_t question = KORVANE_TRY(next_question());
  return in_round(fetch_bootstrap_range(session_.peer, question, request, session_.deadline));
}

RoundResult<Authorization> BootstrapPull::authorize_body(const ledger::Header& header) {
  const auto block_id = header.id();
  if (!block_id) return round_fail(RoundError::Kind::protocol);
  const Instant now = std::chrono::steady_clock::now();
  auto granted = session_.bodies.authorize(
      session_.body_scope, {session_.peer.chain().binding, header.height, *block_id}, now,
      now + peers::LONGEST_BODY_TIME);
  if (!granted) return refused(granted.error());
  return *std::move(granted);
}

RoundResult<peers::FetchedBody> BootstrapPull::body_authorized(const ledger::Header& header,
                                                               const Authorization& authorization) {
  const std::uint64_t question = KORVANE_TRY(next_question());
  const auto block_id = header.id();
  if (!block_id) return round_fail(RoundError::Kind::protocol);
  auto claim = claim_body_authorized(session_.peer, header, authorization, session_.bodies, false);
  if (!claim) return refused(claim.error());
  auto body = fetch_body(session_.peer, question, header, session_.deadline, &*claim);
  KORVANE_TRY(check_time());
  if (!body) {
    const auto pause =
        peers::body_busy_remaining(session_.peer, *block_id, std::chrono::steady_clock::now());
    if (authorization.query_budget_exhausted()) return round_fail(RoundError::Kind::request_limit);
    if (pause) return busy_for(std::chrono::ceil<std::chrono::milliseconds>(*pause));
    return std::unexpected(RoundError::of(body.error()));
  }
  claim->lease().mark_terminal();
  return *std::move(body);
}

}  // namespace korvane::sync
