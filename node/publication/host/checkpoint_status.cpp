#include "node/publication/host/checkpoint_status.hpp"

#include "foundation/values/json/json.hpp"

namespace korvane::publication {

namespace {

std::string_view word(CheckpointStatus::Alarm alarm) {
  switch (alarm) {
    case CheckpointStatus::Alarm::unavailable:
      return "checkpoint_unavailable";
    case CheckpointStatus::Alarm::stale:
      return "checkpoint_stale";
    case CheckpointStatus::Alarm::signer_not_current:
      return "checkpoint_signer_not_current";
    case CheckpointStatus::Alarm::quorum_conflict:
      break;
  }
  return "checkpoint_current_quorum_conflict";
}

}  // namespace

std::string CheckpointStatus::encode(const ImmutableContext& chain,
                                     std::uint64_t observed_at) const {
  return to_json(JsonObject{{"alarm", alarm ? JsonValue(word(*alarm)) : JsonValue()},
                            {"checkpoint_height", checkpoint_height},
                            {"genesis", to_hex(chain.genesis_id)},
                            {"height", height},
                            {"network", to_hex(chain.network_id)},
                            {"observed_unix_seconds", observed_at},
                            {"pending_height", pending_height},
                            {"published_unix_seconds", published_at},
                            {"pruning_paused", pruning_paused},
                            {"signer_slot", signer_slot},
                            {"version", 2U}});
}

}  // namespace korvane::publication
