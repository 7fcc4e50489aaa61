#include "node/runtime/service/proof_upkeep.hpp"

#include "foundation/system/log/operator_line.hpp"

namespace korvane::runtime {

using namespace std::chrono_literals;
using chain_store::retention::Decision;
using chain_store::retention::Maintenance;
using chain_store::retention::Miner;
using chain_store::retention::Policy;
using chain_store::retention::Service;

namespace {

JsonValue text(const std::optional<Decision>& alarm) {
  if (alarm == Decision::checkpoint_unavailable) return "proof_pruning_checkpoint_unavailable";
  if (alarm == Decision::checkpoint_stale) return "proof_pruning_checkpoint_stale";
  if (alarm == Decision::clock_uncertain) return "proof_pruning_clock_uncertain";
  return nullptr;
}

}  // namespace

Result<ProofUpkeep> ProofUpkeep::create(
    const std::optional<service_files::ProofRetention>& retention) {
  if (!retention) return ProofUpkeep(std::nullopt);
  const Policy policy = retention->blocks ? Policy(Miner{*retention->blocks}) : Policy(Service{});
  return ProofUpkeep(KORVANE_TRY(Maintenance::create(policy)));
}

void ProofUpkeep::tick(chain_driver::Driver& driver,
                       const chain_store::PublishedCheckpoint* checkpoint, const Budget& budget,
                       std::uint64_t unix_seconds, std::chrono::nanoseconds running) {
  if (!maintenance_ || running < next_ || !driver.activities_allowed()) return;
  next_ = running + 60s;
  const auto seconds =
      static_cast<std::uint64_t>(std::chrono::duration_cast<std::chrono::seconds>(running).count());
  const auto done =
      driver.maintain_proofs(*maintenance_, checkpoint, unix_seconds, seconds, budget);
  if (!done) {
    if (reported_.insert(explained(done.error())).second) {
      system::operator_line("Removing old blocks failed: " + explained(done.error()));
    }
    observation_ = JsonObject{{"enabled", true},
                              {"last_deletion", last_deletion_},
                              {"alarm", "proof_pruning_maintenance_failed"}};
    return;
  }
  const auto& chain = done->chain;
  if (chain.more_eligible) next_ = running + 1s;
  if (chain.removed_blocks > 0) {
    last_deletion_ = JsonObject{
        {"height", driver.store().engine().height()},
        {"checkpoint_height",
         checkpoint == nullptr ? JsonValue() : checkpoint->certificate().statement.anchor_height},
        {"pruned_through", chain.pruned_through},
        {"removed_blocks", chain.removed_blocks},
        {"removed_encoded_bytes", chain.removed_encoded_bytes}};
  }
  observation_ = JsonObject{{"enabled", true},
                            {"last_deletion", last_deletion_},
                            {"alarm", text(chain.alarm)},
                            {"pruned_through", chain.pruned_through},
                            {"removed_blocks", chain.removed_blocks},
                            {"removed_encoded_bytes", chain.removed_encoded_bytes},
                            {"removed_branch_blocks", done->removed_branch_blocks},
                            {"removed_branch_encoded_bytes", done->removed_branch_encoded_bytes},
                            {"more_eligible", chain.more_eligible}};
}

}  // namespace korvane::runtime
