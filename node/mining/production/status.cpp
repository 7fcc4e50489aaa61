#include "node/mining/production/status.hpp"

#include "chain/ledger/proof_of_work/dataset_cache.hpp"

namespace korvane::mining {
namespace {

using namespace std::chrono_literals;

constexpr auto PROGRESS_TIMEOUT = 300s;

JsonValue code_of(const std::optional<chain_driver::PrepareBlockError>& error) {
  return error ? JsonValue(error->code()) : JsonValue();
}

JsonObject stall_members(const ProductionStatus& status) {
  const auto& stall = status.watchdog.stall();
  return {{"pow_stall", stall ? JsonValue("mining_pow_counter_stalled") : JsonValue()},
          {"pow_stall_age_ms", stall ? JsonValue(stall->age_ms) : JsonValue()},
          {"pow_stall_episode", status.watchdog.episodes()}};
}

}  // namespace

void ProductionStatus::record(const SearchedTemplate& searched, const Batch& batch, Instant now) {
  const auto busy = elapsed(*batch.first, *batch.last);
  failure.reset();
  missing_dataset.reset();
  attempts = saturating_add(attempts, batch.hashes);
  progress = now;
  hashrate.record(now, busy, batch.hashes);
  last_rate = hash_rate(batch.hashes, busy);
  accounting.record_batch(searched, batch.hashes);
}

JsonObject production_members(ProductionStatus& status, const chain_driver::Driver& driver,
                              Instant now) {
  const bool fresh = status.progress && elapsed(*status.progress, now) <= PROGRESS_TIMEOUT;
  JsonObject members{
      {"canonical_local_blocks", status.local_blocks.canonical(driver)},
      {"error_code", status.failure ? JsonValue("native_production_failed") : JsonValue()},
      {"mined_blocks", status.mined_blocks},
      {"mining_accounting", status.accounting.status(driver.store(), status.mined_blocks)},
      {"padding_bytes", driver.padding().bytes()},
      {"padding_ready", driver.padding().entries()},
      {"pow_attempts", status.attempts},
      {"pow_hashes_per_second", fresh ? JsonValue(status.last_rate) : JsonValue()},
      {"pow_hashes_per_second_10m", status.hashrate.average(now, 600)},
      {"pow_hashes_per_second_1m", status.hashrate.average(now, 60)},
      {"pow_progress_fresh", fresh},
      {"pow_restart_waiting_for_worker", status.watchdog.round_cancelled()},
      {"pow_restarts", status.restarts},
      {"production_deferred_preparation_code", code_of(status.deferred)},
      {"production_deferred_preparation_count", status.deferrals},
      {"production_failure_code", status.failure ? JsonValue(status.failure->code()) : JsonValue()},
      {"production_failure_stage",
       status.failure ? JsonValue(status.failure->stage()) : JsonValue()},
      {"production_last_preparation_failure_code", code_of(status.preparation_failure)},
      {"template_generation", driver.template_generation()},
  };
  std::ranges::move(stall_members(status), std::back_inserter(members));
  if (status.missing_dataset) {
    if (const auto done = ledger::fast::finished_items(*status.missing_dataset)) {
      members.push_back(
          {"pow_dataset_progress", JsonObject{{"initialized_items", *done},
                                              {"total_items", ledger::randomx::Dataset::ITEMS}}});
    }
  }
  return members;
}

JsonObject production_members_without_chain(const ProductionStatus& status) {
  return {{"mining_accounting", status.accounting.json(status.mined_blocks, std::nullopt)},
          {"pow_attempts", status.attempts},
          {"pow_stall", nullptr},
          {"pow_stall_age_ms", nullptr},
          {"pow_stall_episode", nullptr},
          {"production_failure_code", nullptr},
          {"production_failure_stage", nullptr}};
}

}  // namespace korvane::mining
