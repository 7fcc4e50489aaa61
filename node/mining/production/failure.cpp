#include "node/mining/production/failure.hpp"

#include <algorithm>
#include <array>

namespace korvane::mining {
namespace {

using Text = std::string_view;

// The code and the stage of each kind, in the order of the enumerators.
constexpr std::array<std::pair<Text, Text>, 25> TEXTS{{
    {"budget_reservation_failed", "budget"},
    {"worker_pool_initialization_failed", "initialization"},
    {"pow_worker_pool_initialization_failed", "initialization"},
    {"prover_initialization_failed", "initialization"},
    {"rehearsal_budget_control_failed", "control"},
    {"production_control_failed", "control"},
    {"readiness_check_failed", "control"},
    {"owner_access_failed", "control"},
    {"status_update_failed", "status"},
    {"padding_preparation_failed", "padding"},
    {"padding_proof_failed", "padding"},
    {"padding_insertion_failed", "padding"},
    {"block_timestamp_failed", "prepare"},
    {"preparation_head_failed", "prepare"},
    {"", "prepare"},  // the error has a code of its own
    {"block_proof_failed", "prove"},
    {"work_head_failed", "work"},
    {"work_preparation_failed", "work"},
    {"work_search_failed", "work"},
    {"work_progress_failed", "work"},
    {"header_publication_failed", "header"},
    {"commit_head_failed", "commit"},
    {"block_commit_failed", "commit"},
    {"reward_receipt_write_failed", "reward"},
    {"unknown_production_failure", "unknown"},
}};

}  // namespace

std::string_view Failure::code() const {
  return error ? error->code() : TEXTS.at(static_cast<std::size_t>(kind)).first;
}

std::string_view Failure::stage() const { return TEXTS.at(static_cast<std::size_t>(kind)).second; }

bool Failure::is_transient() const {
  using enum Kind;
  constexpr std::array TRANSIENT{budget_reservation_failed,
                                 padding_preparation_failed,
                                 padding_proof_failed,
                                 padding_insertion_failed,
                                 preparation,
                                 block_proof_failed,
                                 work_preparation_failed,
                                 work_search_failed,
                                 header_publication_failed,
                                 block_commit_failed,
                                 unknown_production_failure};
  return std::ranges::find(TRANSIENT, kind) != TRANSIENT.end();
}

bool PreparationRetry::defer(const Id& on, const chain_driver::PrepareBlockError& error) {
  constexpr std::uint8_t MOST = 3;
  if (error.padding != block_building::PaddingError::insufficient) return false;
  if (parent != on) {
    parent = on;
    attempts = 0;
  }
  if (attempts == MOST) return false;
  ++attempts;
  needed = error.missing_slots;
  return true;
}

}  // namespace korvane::mining
