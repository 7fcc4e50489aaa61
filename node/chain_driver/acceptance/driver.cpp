#include "node/chain_driver/acceptance/driver.hpp"

#include "node/chain_driver/reorganization/reorganization.hpp"

// Creates the driver, and reports the state of the chain.
namespace korvane::chain_driver {

using peers::body_ownership::Registry;

Result<Driver> Driver::create(chain_store::Store store,
                              std::shared_ptr<const proofs::BlockVerifier> verifier,
                              Registry bodies, std::shared_ptr<const Clock> clock) {
  KORVANE_TRY(store.ensure_exportable());
  const ledger::Genesis& genesis = store.engine().genesis();
  if (!verifier->authenticates(genesis.proof_genesis())) {
    return fail("driver verifier differs from sealed salted genesis");
  }
  auto discovery = KORVANE_TRY(BranchDiscovery::create(genesis, bodies, *clock));
  return Driver(std::move(store), std::move(verifier), std::move(discovery), std::move(clock));
}

Driver::Driver(chain_store::Store store, std::shared_ptr<const proofs::BlockVerifier> verifier,
               BranchDiscovery discovery, std::shared_ptr<const Clock> clock)
    : store_(std::move(store)),
      verifier_(std::move(verifier)),
      clock_(std::move(clock)),
      discovery_(std::move(discovery)),
      mempool_(block_building::Mempool::with_limits(network_id(), {}).value()),
      padding_(network_id()) {}

Driver::Driver(Driver&&) noexcept = default;
Driver::~Driver() = default;

bool Driver::attach_accept_observer(const ledger::RunIdentity& run,
                                    std::shared_ptr<ledger::Observer> observer) {
  if (has_observer_) return false;
  has_observer_ = true;
  observation_.identify(run);
  observation_.attach(std::move(observer));
  return true;
}

Result<Driver::Head> Driver::head() const {
  KORVANE_TRY(store_.ensure_exportable());
  const ledger::Engine& engine = store_.engine();
  return Head{engine.state().chain.head().tip.work,
              engine.genesis().rules().network_id,
              engine.genesis().genesis_id(),
              {engine.height(), engine.tip_id()}};
}

bool Driver::is_switching() const { return reorganization_ && reorganization_->is_switching(); }

bool Driver::activities_allowed() const {
  if (reorganization_ && reorganization_->resuming) return false;
  return !is_switching() && store_.ensure_exportable().has_value();
}

void Driver::clear_progress_context() const {
  if (hub_) hub_->clear_progress_context();
}

void Driver::invalidate_verification() {
  verification_epoch_.cancel();
  verification_epoch_ = Cancellation();
}

std::optional<ledger::Capture> Driver::capture_verification(const Budget& budget) const {
  if (is_switching() || !store_.ensure_exportable()) return std::nullopt;
  return ledger::Capture::create(store_.engine().verification_context(), verifier_, budget,
                                 verification_epoch_);
}

Result<std::optional<chain_store::branches::CheckpointHeaders>> Driver::capture_checkpoint_headers()
    const {
  if (!reorganization_) return std::nullopt;
  auto headers = KORVANE_TRY(reorganization_->branches.capture_checkpoint_headers());
  return headers;
}

chain_store::HistoryResult<Driver::History> Driver::capture_history() const {
  const Head head = KORVANE_TRY(or_error(this->head(), chain_store::HistoryError::capture_failed));
  auto canonical = KORVANE_TRY(store_.historical_read());
  History history{head, std::move(canonical), {}};
  if (reorganization_) history.branches = KORVANE_TRY(reorganization_->branches.historical_read());
  return history;
}

}  // namespace korvane::chain_driver
