#include "node/sync/connection_registry/exit_cause.hpp"

#include <algorithm>
#include <array>
#include <utility>

namespace korvane::sync {

namespace {

using Pair = std::pair<std::string_view, std::string_view>;

constexpr std::string_view OTHER = "peer_worker_other_failure";

constexpr std::array OWN_CODES{
    std::string_view("peer_local_retire"),
    std::string_view("peer_local_shutdown"),
    std::string_view("peer_local_admission"),
    std::string_view("peer_round_request_limit"),
    std::string_view("peer_round_protocol_rejected"),
    std::string_view("peer_round_owner_unavailable"),
    std::string_view("peer_round_invalid_block_body"),
    std::string_view("peer_round_transport_capacity"),
    std::string_view("peer_round_transport_unavailable"),
    std::string_view("peer_round_discovery_unavailable"),
    std::string_view("peer_round_start_transport_unavailable"),
    std::string_view("block_only_round_rejected"),
    std::string_view("block_only_admission_rejected"),
    std::string_view("block_only_authentication_unavailable"),
};

constexpr std::array CODES{
    Pair{"peer authentication unavailable", "peer_authentication_unavailable"},
    Pair{"initial authenticated request rejected", "peer_initial_request_rejected"},
    Pair{"initial request ownership rejected", "peer_initial_request_ownership_rejected"},
    Pair{"duplicate or excessive established session", "peer_session_admission_rejected"},
    Pair{"optional lane probe failed", "peer_lane_probe_failed"},
    Pair{"checkpoint owner wait elapsed", "peer_checkpoint_owner_wait_elapsed"},
    Pair{"checkpoint peer phase rejected", "peer_checkpoint_protocol_rejected"},
    Pair{"checkpoint peer transport unavailable", "peer_checkpoint_transport_unavailable"},
    Pair{"checkpoint peer phase capacity exhausted", "peer_checkpoint_transport_capacity"},
    Pair{"checkpoint control phase budget exhausted", "peer_checkpoint_budget_exhausted"},
    Pair{"checkpoint control phase deadline elapsed", "peer_checkpoint_deadline_elapsed"},
    Pair{"mesh network policy exchange failed", "peer_policy_exchange_failed"},
    Pair{"policy owner wait elapsed", "peer_policy_owner_wait_elapsed"},
    Pair{"transaction peer protocol rejected", "peer_transaction_protocol_rejected"},
    Pair{"transaction peer capacity unavailable", "peer_transaction_capacity_unavailable"},
    Pair{"transaction peer transport unavailable", "peer_transaction_transport_unavailable"},
    Pair{"transaction peer owner unavailable", "peer_transaction_owner_unavailable"},
    Pair{"transaction owner wait elapsed", "peer_transaction_owner_wait_elapsed"},
    Pair{"mesh renewal control phase failed", "peer_renewal_control_failed"},
    Pair{"mesh referral acknowledgment rejected", "peer_referral_acknowledgment_rejected"},
    Pair{"mesh referral negotiation unavailable", "peer_referral_negotiation_unavailable"},
};

// Codes that say more than the connection could.
constexpr std::array CAUSES{
    std::pair{std::string_view("peer_local_shutdown"), ExitCause::local_shutdown},
    std::pair{std::string_view("peer_local_retire"), ExitCause::local_retire},
    std::pair{std::string_view("peer_local_admission"), ExitCause::local_admission},
    std::pair{std::string_view("peer_session_admission_rejected"), ExitCause::local_admission},
    std::pair{std::string_view("block_only_admission_rejected"), ExitCause::local_admission},
    std::pair{std::string_view("peer_round_protocol_rejected"), ExitCause::protocol_rejected},
    std::pair{std::string_view("peer_checkpoint_protocol_rejected"), ExitCause::protocol_rejected},
    std::pair{std::string_view("peer_transaction_protocol_rejected"), ExitCause::protocol_rejected},
    std::pair{std::string_view("peer_referral_acknowledgment_rejected"),
              ExitCause::protocol_rejected},
    std::pair{std::string_view("peer_initial_request_ownership_rejected"),
              ExitCause::protocol_rejected},
    std::pair{std::string_view("peer_checkpoint_deadline_elapsed"), ExitCause::deadline},
    std::pair{std::string_view("peer_worker_completed"), ExitCause::completed},
    std::pair{std::string_view("peer_worker_panicked"), ExitCause::worker_panicked},
};

constexpr std::array PHASES{
    Pair{"peer_lane_probe_failed", "lane_probe"},
    Pair{"block_only_round_rejected", "block_round"},
    Pair{"peer_round_", "block_round"},
    Pair{"block_only_admission_rejected", "admission"},
    Pair{"peer_initial_request_", "initial_request"},
    Pair{"peer_checkpoint_", "checkpoint"},
    Pair{"peer_transaction_", "transactions"},
    Pair{"peer_policy_", "policy"},
    Pair{"peer_renewal_control_failed", "renewal"},
    Pair{"peer_authentication_unavailable", "authentication"},
    Pair{"block_only_authentication_unavailable", "authentication"},
};

}  // namespace

std::string_view text(ExitCause cause) {
  static constexpr std::array<std::string_view, EXIT_CAUSES> NAMES{
      "unknown",           "local_shutdown",   "local_retire",    "local_admission",
      "read_eof",          "connection_reset", "deadline",        "broken_pipe",
      "protocol_rejected", "completed",        "worker_panicked",
  };
  return NAMES.at(static_cast<std::size_t>(cause));
}

std::string_view direction(ExitCause cause) {
  switch (cause) {
    case ExitCause::local_shutdown:
    case ExitCause::local_retire:
    case ExitCause::local_admission:
    case ExitCause::deadline:
    case ExitCause::protocol_rejected:
    case ExitCause::worker_panicked:
      return "local";
    case ExitCause::read_eof:
      return "read";
    case ExitCause::unknown:
    case ExitCause::connection_reset:
    case ExitCause::broken_pipe:
    case ExitCause::completed:
      break;
  }
  return "unknown";
}

std::string_view worker_error_code(std::string_view failure) {
  const auto own = std::ranges::find(OWN_CODES, failure);
  if (own != OWN_CODES.end()) return *own;
  const auto found = std::ranges::find(CODES, failure, &Pair::first);
  return found == CODES.end() ? OTHER : found->second;
}

std::string_view phase_of(std::string_view code) {
  const auto found = std::ranges::find_if(
      PHASES, [code](const Pair& phase) { return code.starts_with(phase.first); });
  return found == PHASES.end() ? std::string_view() : found->second;
}

ExitCause exit_cause(std::string_view code, const std::optional<IoError>& failure) {
  const auto* const known =
      std::ranges::find(CAUSES, code, [](const auto& pair) { return pair.first; });
  if (known != CAUSES.end()) return known->second;
  if (!failure) return ExitCause::unknown;
  switch (failure->kind) {
    case IoError::Kind::end_of_stream:
      return ExitCause::read_eof;
    case IoError::Kind::connection_reset:
      return ExitCause::connection_reset;
    case IoError::Kind::timed_out:
      return ExitCause::deadline;
    case IoError::Kind::broken_pipe:
      return ExitCause::broken_pipe;
    case IoError::Kind::invalid_data:
    case IoError::Kind::other:
      break;
  }
  return ExitCause::unknown;
}

}  // namespace korvane::sync
