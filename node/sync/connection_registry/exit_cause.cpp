#include "node/sync/connection_registry/exit_cause.hpp"

#include <array>

namespace korvane::sync {

namespace {

struct Meaning {
  ExitCode code;
  std::string_view word;
  std::string_view phase = {};
  ExitCause cause = ExitCause::unknown;  // set if the code alone implies the cause
};

constexpr std::array MEANINGS{
    Meaning{ExitCode::other, "peer_worker_other_failure"},
    Meaning{ExitCode::completed, "peer_worker_completed", "", ExitCause::completed},
    Meaning{ExitCode::panicked, "peer_worker_panicked", "", ExitCause::worker_panicked},
    Meaning{ExitCode::local_shutdown, "peer_local_shutdown", "", ExitCause::local_shutdown},
    Meaning{ExitCode::local_retire, "peer_local_retire", "", ExitCause::local_retire},
    Meaning{ExitCode::local_admission, "peer_local_admission", "", ExitCause::local_admission},
    Meaning{ExitCode::authentication, "peer_authentication_unavailable", "authentication"},
    Meaning{ExitCode::initial_request, "peer_initial_request_rejected", "initial_request"},
    Meaning{ExitCode::initial_request_ownership, "peer_initial_request_ownership_rejected",
            "initial_request", ExitCause::protocol_rejected},
    Meaning{ExitCode::session_admission, "peer_session_admission_rejected", "",
            ExitCause::local_admission},
    Meaning{ExitCode::lane_probe, "peer_lane_probe_failed", "lane_probe"},
    Meaning{ExitCode::round_request_limit, "peer_round_request_limit", "block_round"},
    Meaning{ExitCode::round_protocol, "peer_round_protocol_rejected", "block_round",
            ExitCause::protocol_rejected},
    Meaning{ExitCode::round_owner, "peer_round_owner_unavailable", "block_round"},
    Meaning{ExitCode::round_invalid_body, "peer_round_invalid_block_body", "block_round"},
    Meaning{ExitCode::round_capacity, "peer_round_transport_capacity", "block_round"},
    Meaning{ExitCode::round_transport, "peer_round_transport_unavailable", "block_round"},
    Meaning{ExitCode::round_start_transport, "peer_round_start_transport_unavailable",
            "block_round"},
    Meaning{ExitCode::checkpoint_owner_wait, "peer_checkpoint_owner_wait_elapsed", "checkpoint"},
    Meaning{ExitCode::checkpoint_protocol, "peer_checkpoint_protocol_rejected", "checkpoint",
            ExitCause::protocol_rejected},
    Meaning{ExitCode::checkpoint_transport, "peer_checkpoint_transport_unavailable", "checkpoint"},
    Meaning{ExitCode::checkpoint_capacity, "peer_checkpoint_transport_capacity", "checkpoint"},
    Meaning{ExitCode::checkpoint_budget, "peer_checkpoint_budget_exhausted", "checkpoint"},
    Meaning{ExitCode::checkpoint_deadline, "peer_checkpoint_deadline_elapsed", "checkpoint",
            ExitCause::deadline},
    Meaning{ExitCode::policy_exchange, "peer_policy_exchange_failed", "policy"},
    Meaning{ExitCode::policy_owner_wait, "peer_policy_owner_wait_elapsed", "policy"},
    Meaning{ExitCode::transaction_protocol, "peer_transaction_protocol_rejected", "transactions",
            ExitCause::protocol_rejected},
    Meaning{ExitCode::transaction_capacity, "peer_transaction_capacity_unavailable",
            "transactions"},
    Meaning{ExitCode::transaction_transport, "peer_transaction_transport_unavailable",
            "transactions"},
    Meaning{ExitCode::transaction_owner, "peer_transaction_owner_unavailable", "transactions"},
    Meaning{ExitCode::transaction_owner_wait, "peer_transaction_owner_wait_elapsed",
            "transactions"},
    Meaning{ExitCode::renewal_control, "peer_renewal_control_failed", "renewal"},
    Meaning{ExitCode::referral_acknowledgment, "peer_referral_acknowledgment_rejected", "",
            ExitCause::protocol_rejected},
    Meaning{ExitCode::referral_negotiation, "peer_referral_negotiation_unavailable"},
    Meaning{ExitCode::block_only_round, "block_only_round_rejected", "block_round"},
    Meaning{ExitCode::block_only_admission, "block_only_admission_rejected", "admission",
            ExitCause::local_admission},
    Meaning{ExitCode::block_only_authentication, "block_only_authentication_unavailable",
            "authentication"},
};

constexpr bool in_order() {
  for (std::size_t i = 0; i < MEANINGS.size(); ++i) {
    if (MEANINGS[i].code != static_cast<ExitCode>(i)) return false;
  }
  return MEANINGS.back().code == ExitCode::block_only_authentication;
}
static_assert(in_order());

const Meaning& meaning_of(ExitCode code) { return MEANINGS.at(static_cast<std::size_t>(code)); }

}  // namespace

std::string_view text(ExitCode code) { return meaning_of(code).word; }

std::string_view phase_of(ExitCode code) { return meaning_of(code).phase; }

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

ExitCause exit_cause(ExitCode code, const std::optional<IoError>& failure) {
  const ExitCause known = meaning_of(code).cause;
  if (known != ExitCause::unknown || !failure) return known;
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
    case IoError::Kind::other_time:
    case IoError::Kind::other_key:
    case IoError::Kind::other:
      break;
  }
  return ExitCause::unknown;
}

}  // namespace korvane::sync
