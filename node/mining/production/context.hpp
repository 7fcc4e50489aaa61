#pragma once

#include "node/chain_driver/acceptance/driver.hpp"
#include "node/mining/production/operations.hpp"
#include "node/mining/production/pace.hpp"
#include "node/mining/production/status.hpp"
#include "node/service_files/events/recorder.hpp"
#include "node/service_files/run/mining_preferences.hpp"
#include "node/sync/header_hub/hub.hpp"

namespace korvane::mining {

using chain_driver::Driver;
using peers::BlockPosition;

using MakeProver = std::function<Result<std::unique_ptr<proofs::BlockProver>>(
    const proofs::ProofGenesis& genesis, WorkerPool& pool)>;

// Everything that production needs from the node. It must outlive production.
struct Context {
  std::string directory;  // the node's data directory
  service_files::MiningPreferences preferences;
  unsigned search_threads = 1;
  ledger::MiningMode mode = ledger::MiningMode::fast;  // matters only with RandomX

  Guarded<Driver>& driver;
  sync::Hub& hub;
  service_files::Recorder& events;
  Guarded<ProductionStatus>& status;
  Budget budget;
  std::shared_ptr<const proofs::BlockVerifier> verifier;
  MakeProver make_prover;
  // Returns whether some peer has the given block, which is this node's newest.
  std::function<Result<bool>(const BlockPosition&)> peers_ready;
  // Returns whether a checkpoint contradicts the chain. The caller holds the owner lock.
  std::function<Result<bool>()> checkpoint_blocks = [] { return false; };
  Operations* operations = nullptr;  // null if there is no operator
  Pace pace;                         // for networks where any hash is valid
  Cancellation stop;                 // stop flag of the node

  std::shared_ptr<const Clock> clock = std::make_shared<SystemClock>();
  // Sleeps for this time. Tests advance their clock instead.
  std::function<void(std::chrono::milliseconds)> sleep;

  // Both functions fail if an exception was ever thrown while the lock was held.
  Outcome<Guarded<Driver>::Lock> owner() const;
  Outcome<Guarded<ProductionStatus>::Lock> locked_status() const;
  Outcome<> set_phase(std::string_view phase) const;
};

// Returns whether peers and checkpoints allow this node to mine on the chain now.
Outcome<bool> is_chain_ready(const Context& context, const Driver& driver);
// Returns whether it is time for the next block.
Outcome<bool> is_due(const Context& context, const Driver& driver);
// Returns whether the node may mine now: is_chain_ready() and is_due() hold, and no other block is
// arriving. Takes the owner lock.
Outcome<bool> is_mining_ready(const Context& context);

// Returns whether an operator's request is waiting and may be taken now. `busy` means that the
// template already contains a request.
bool has_operator_request(const Context& context, bool busy);

// Releases the padding of the template, so that another template can be made. Returns false and
// keeps the template while the next block is arriving.
Outcome<bool> discard_template_for_refresh(const Context& context);

}  // namespace korvane::mining
