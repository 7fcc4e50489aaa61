#include "node/chain_driver/acceptance/driver.hpp"

#include "chain/ledger/execution/recent_blocks.hpp"
#include "chain/ledger/proof_of_work/header_work.hpp"
#include "foundation/concurrency/time/clock.hpp"

namespace korvane::chain_driver {

using peers::body_ownership::Authorization;
using peers::body_ownership::Outcome;
using peers::body_ownership::Registry;
using peers::body_ownership::Scope;

namespace {

// The registry bounds how often peers are asked for bodies within one window. A node that catches
// up takes hundreds of small blocks in this time.
constexpr std::chrono::seconds BODY_WINDOW{10};

// What became of a block, in the records of the last ones.
enum AcceptanceOutcome : std::uint8_t { COMMITTED = 1, REJECTED = 2, FAILED_HERE = 3 };

}  // namespace

Result<Driver> Driver::create(chain_store::Store store,
                              std::shared_ptr<const proofs::BlockVerifier> verifier,
                              Registry bodies) {
  KORVANE_TRY(store.ensure_exportable());
  if (!verifier->authenticates(store.engine().genesis().proof_genesis())) {
    return fail("driver verifier differs from sealed salted genesis");
  }
  return Driver(std::move(store), std::move(verifier), std::move(bodies));
}

Result<Driver::Head> Driver::head() const {
  KORVANE_TRY(store_.ensure_exportable());
  const ledger::Engine& engine = store_.engine();
  return Head{engine.state().chain.head().tip.work,
              engine.genesis().rules().network_id,
              engine.genesis().genesis_id(),
              {engine.height(), engine.tip_id()}};
}

bool Driver::attach_accept_observer(const ledger::RunIdentity& run,
                                    std::shared_ptr<ledger::Observer> observer) {
  if (observed_) return false;
  observed_ = true;
  observation_.identify(run);
  observation_.attach(std::move(observer));
  return true;
}

Result<ledger::CommittedBlock> Driver::accept_observed_with_receipts(
    const ledger::Header& header, const ledger::Body& body,
    const std::optional<ledger::FrameIdentity>& frame, const ledger::CandidateReceipts* receipts) {
  KORVANE_TRY(store_.ensure_exportable());
  std::optional<ledger::BegunObservation> begun;
  if (frame) begun = observation_.begin(header, frame);

  ledger::AcceptanceRecord record;
  record.validation_start = std::chrono::steady_clock::now();
  auto committed = [&]() -> std::expected<ledger::CommittedBlock, proofs::Failure> {
    auto staged = store_.engine().stage_diagnosed_with_receipts(header, body, *verifier_, receipts);
    record.validation_end = std::chrono::steady_clock::now();
    if (!staged) return std::unexpected(std::move(staged).error());
    auto stored = store_.append_staged(header, body, *std::move(staged));
    if (!stored) {
      const Error& error = stored.error();
      return std::unexpected(
          proofs::Failure{.message = error.text, .cause = error.cause, .withheld = true});
    }
    return *std::move(stored);
  }();

  const Instant now = std::chrono::steady_clock::now();
  if (!committed) {
    observation_.rejected(begun, committed.error(), SystemClock().unix_ms(), now);
  }
  if (begun) {
    record.fetch = begun->frame.fetch;
    record.attempt = begun->attempt;
    record.block = begun->frame.block_id;
    record.outcome = committed ? COMMITTED : committed.error().withheld ? FAILED_HERE : REJECTED;
    observation_.record(std::move(record), now);
  }
  if (!committed) return std::unexpected(committed.error().as_error());
  return *std::move(committed);
}

Result<BlockPosition> Driver::tip() {
  KORVANE_TRY(store_.ensure_exportable());
  return BlockPosition{store_.engine().height(), store_.engine().tip_id()};
}

Result<std::optional<ledger::Header>> Driver::header(std::uint64_t height) {
  KORVANE_TRY(store_.ensure_exportable());
  if (height == 0 || height > store_.engine().height()) return std::nullopt;
  const chain_store::CompactRow row = KORVANE_TRY(store_.compact(height));
  return row.header;
}

Result<std::optional<StoredBody>> Driver::body(std::uint64_t height) {
  KORVANE_TRY(store_.ensure_exportable());
  const auto length = KORVANE_TRY(store_.body_availability(height));
  if (!length) return std::nullopt;
  return StoredBody(KORVANE_TRY(store_.block(height)));
}

Result<std::optional<Authorization>> Driver::authorize_body(const ledger::Header& header,
                                                            const identity::PeerBinding& binding,
                                                            Instant deadline) {
  KORVANE_TRY(store_.ensure_exportable());
  if (binding != store_.engine().genesis().peer_binding()) {
    return fail("body authorization immutable context differs");
  }
  const auto id = KORVANE_TRY(or_text(header.id(), "body identity rejected"));
  const bool known = KORVANE_TRY(canonical_contains(*this, header));
  if (known) return std::nullopt;
  KORVANE_TRY(qualify_forward_header(header));

  const Scope scope = KORVANE_TRY(body_scope());
  auto granted = bodies_.authorize(scope, {binding, header.height, id},
                                   std::chrono::steady_clock::now(), deadline);
  if (granted) return *std::move(granted);
  switch (granted.error()) {
    case Outcome::expired:
    case Outcome::capacity:
    case Outcome::query_limit:
      return std::nullopt;
    default:
      return fail("body owner authorization unavailable");
  }
}

Result<> Driver::qualify_forward_header(const ledger::Header& header) const {
  constexpr std::string_view REJECTED = "body forward header qualification rejected";
  const ledger::Engine& engine = store_.engine();
  const ledger::State& chain = engine.state().chain;
  if (header.height != chain.height() + 1 || header.parent_id != chain.tip_id() ||
      header.timestamp <= chain.median_of() || header.target != chain.next_target()) {
    return fail(std::string(REJECTED));
  }
  const auto epoch_key = [&] {
    return ledger::epoch_from_state(engine.genesis().genesis_id(), header.height,
                                    ledger::RecentBlocks(chain));
  };
  const bool enough = KORVANE_TRY(ledger::proof_of_work::verify(
      chain.rules().randomx, chain.rules().iteration_count, header, epoch_key));
  if (!enough) return fail(std::string(REJECTED));
  return {};
}

Result<Scope> Driver::body_scope() {
  const Instant now = std::chrono::steady_clock::now();
  if (now >= body_window_.end) {
    const BodyWindow next{body_window_.identity + 1, now + BODY_WINDOW};
    if (body_window_.identity != 0 && bodies_.advance_window(body_window_.identity, next.identity,
                                                             now, next.end) != Outcome::granted) {
      return fail("body accounting window renewal rejected");
    }
    body_window_ = next;
  }
  return or_text(bodies_.resident_scope(body_window_.identity, now, body_window_.end),
                 "body owner authorization unavailable");
}

Result<> Driver::accept_received(const ledger::Header& header, peers::FetchedBody body) {
  KORVANE_TRY(accept_observed_with_receipts(header, body.body.body(), body.frame));
  return {};
}

}  // namespace korvane::chain_driver
