#include "node/sync/rounds/bootstrap_pull.hpp"

#include "node/peers/exchanges/body_exchange.hpp"
#include "node/peers/exchanges/header_exchange.hpp"
#include "node/peers/exchanges/upload_exchange.hpp"

namespace korvane::sync {

using peers::BootstrapChunk;
using peers::Code;

std::unexpected<RoundError> busy_for(std::chrono::milliseconds pause) {
  RoundError error = round_fail(RoundError::Kind::peer_busy).error();
  error.busy = pause;
  return std::unexpected(std::move(error));
}

RoundResult<> BootstrapPull::check_time() const {
  return in_round(peers::reply(session_.deadline.check()));
}

RoundResult<std::uint64_t> BootstrapPull::next_questions(std::uint64_t count) {
  KORVANE_TRY(check_time());
  if (allowance_ < count) return round_fail(RoundError::Kind::request_limit);
  allowance_ -= count;
  const std::uint64_t last = KORVANE_TRY(session_.ids.next(count));
  return last - count + 1;
}

RoundResult<std::optional<peers::BootstrapManifest>> BootstrapPull::manifest(
    const std::optional<Id>& offer) {
  const std::uint64_t question = KORVANE_TRY(next_questions(1));
  auto answer = KORVANE_TRY(in_round(
      fetch_bootstrap_manifest_before(session_.peer, question, {offer}, session_.deadline)));
  if (const auto* busy = std::get_if<peers::Busy>(&answer)) return busy_for(busy->retry);
  if (auto* manifest = std::get_if<peers::BootstrapManifest>(&answer)) return std::move(*manifest);
  return std::nullopt;
}

RoundResult<std::vector<std::optional<ledger::Header>>> BootstrapPull::headers(
    std::span<const std::uint64_t> heights) {
  const std::uint64_t first = KORVANE_TRY(next_questions(heights.size()));
  return in_round(fetch_headers(session_.peer, first, heights, session_.deadline));
}

RoundResult<> BootstrapPull::parts(
    std::span<const peers::BootstrapPart> parts,
    const std::function<void(std::size_t, peers::Answer<BootstrapChunk>)>& take) {
  const std::uint64_t first = KORVANE_TRY(next_questions(parts.size()));
  return in_round(fetch_bootstrap_parts(session_.peer, first, parts, session_.deadline, take));
}

RoundResult<peers::FetchedBody> BootstrapPull::body(const ledger::Header& header,
                                                    const peers::BodyClaim& claim) {
  const std::uint64_t question = KORVANE_TRY(next_questions(1));
  auto body = fetch_body(session_.peer, question, header, session_.deadline, &claim);
  if (body) return *std::move(body);
  const auto pause = peers::body_busy_remaining(session_.peer, claim.key().block_id,
                                                std::chrono::steady_clock::now());
  if (pause) return busy_for(std::chrono::ceil<std::chrono::milliseconds>(*pause));
  if (body.error() == Code::not_available) return round_fail(RoundError::Kind::peer_unavailable);
  return std::unexpected(RoundError::of(body.error()));
}

}  // namespace korvane::sync
