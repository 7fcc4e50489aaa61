#include "node/service_files/events/block_event.hpp"

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::service_files {

namespace {

using ledger::monotonic_ns;

const crypto::HashContext PIECE_SOURCE("pelmira native piece source observation v1");

JsonValue json(const TemplateTiming& timing) {
  return JsonObject{
      {"accepted_to_peer_ready_us", timing.accepted_to_peer_ready},
      {"assembly_to_prover_wait_us", timing.assembly_to_prover_wait},
      {"assembly_us", timing.assembly},
      {"peer_ready_to_assembly_us", timing.peer_ready_to_assembly},
      {"prepare_work_to_first_hash_us", timing.prepare_work_to_first_hash},
      {"prepare_work_us", timing.prepare_work},
      {"proof_to_prepare_work_us", timing.proof_to_prepare_work},
      {"prover_wait_us", timing.prover_wait},
      {"proving_us", timing.proving},
  };
}

JsonValue json(const PieceSource::Counters& counters) {
  return JsonObject{
      {"attempts", counters.attempts},
      {"bad_pieces", counters.bad_pieces},
      {"failures", counters.failures},
      {"queries", counters.queries},
      {"received_application_bytes", counters.received_application_bytes},
      {"reserved_wire_bytes", counters.reserved_wire_bytes},
      {"sent_application_bytes", counters.sent_application_bytes},
      {"unique_body_bytes", counters.unique_body_bytes},
  };
}

// Returns the members that only events of this kind have.
struct OwnMembers {
  const EventContext& context;
  std::string_view kind;

  JsonValue key(JsonArray more) const {
    JsonArray key{kind, context.node_id, context.run_id};
    key.insert(key.end(), more.begin(), more.end());
    return key;
  }
  JsonMember plain_key() const { return {"deduplication_key", key({to_hex(context.block_id)})}; }
  JsonMember body_commitment() const {
    return {"body_commitment", to_hex(context.header.body_commitment)};
  }
  JsonMember parent_id() const { return {"parent_id", to_hex(context.header.parent_id)}; }

  JsonObject operator()(const BlockProduced& event) const {
    return {plain_key(),
            {"produced_unix_ms", context.unix_ms},
            {"template_id", to_hex(event.template_id)}};
  }
  JsonObject operator()(const SolutionDiscarded& event) const {
    return {plain_key(), {"reason_code", event.reason}, {"template_id", to_hex(event.template_id)}};
  }
  JsonObject operator()(const SolutionUnresolved& event) const {
    return {plain_key(), {"reason_code", event.reason}, {"template_id", to_hex(event.template_id)}};
  }
  JsonObject operator()(const DurablyAccepted&) const {
    return {plain_key(), {"accepted_unix_ms", context.unix_ms}};
  }
  JsonObject operator()(const HeaderQualified&) const {
    return {plain_key(), {"qualified_unix_ms", context.unix_ms}};
  }
  JsonObject operator()(const HeaderForwarded&) const {
    return {plain_key(), {"forwarded_unix_ms", context.unix_ms}};
  }

  JsonObject operator()(const BodyFetched& event) const {
    const auto& timing = event.timing;
    const bool known =
        timing && timing->height == context.header.height && timing->block == context.block_id;
    const std::string peer = to_hex(event.peer);
    return {
        {"deduplication_key",
         key({peer, known ? JsonValue(timing->connection) : JsonValue(),
              known ? JsonValue(timing->attempt) : JsonValue(), to_hex(context.block_id)})},
        body_commitment(),
        {"body_start_basis", "validated_body_start_control_complete"},
        {"event_timestamp_basis", "fetch_observation_recorded"},
        {"fetch_observations_overwritten", event.overwritten},
        {"fetch_timing", known ? timing->json(context.log_start) : JsonValue()},
        {"native_acceptance_implied", false},
        {"peer_id", peer},
        {"transport_lane", "optional_body"},
    };
  }

  JsonObject operator()(const PieceSource& event) const {
    const auto time = [&](std::optional<Instant> instant) {
      return JsonValue(monotonic_ns(instant, context.log_start));
    };
    const std::string peer = to_hex(event.peer);
    // Only the hash of the key: with the key itself the longest records would not fit.
    const std::string observed =
        to_json(key({to_hex(context.block_id), peer, event.owner_generation, event.outcome}));
    JsonObject members{
        {"deduplication_key", JsonArray{kind, to_hex(PIECE_SOURCE.hash(bytes_of(observed)))}},
        {"native_acceptance_implied", false},
        {"outcome", event.outcome},
        {"owner_generation", event.owner_generation},
        {"peer_id", peer},
        {"source_counters", json(event.counters)},
        {"transfer_times_ns", JsonObject{{"body", time(event.body)},
                                         {"decoded", time(event.decoded)},
                                         {"end", time(event.end)},
                                         {"metadata", time(event.metadata)},
                                         {"start", time(event.start)}}},
        {"transport_lane", "pieces"},
    };
    if (const auto& unique = event.unique_pieces) {
      members.push_back({"unique_piece_span", JsonArray(unique->span.begin(), unique->span.end())});
      members.push_back(
          {"unique_piece_times_ns", JsonArray{time(unique->times[0]), time(unique->times[1])}});
    }
    return members;
  }

  JsonObject operator()(const DirectPush& event) const {
    const std::string peer = to_hex(event.peer);
    return {
        {"deduplication_key", key({to_hex(context.block_id), peer})},
        {"declared_body_bytes", event.declared_body_bytes},
        {"native_acceptance_implied", false},
        {"outcome", event.outcome},
        {"peer_id", peer},
        {"sent_application_bytes", event.sent_application_bytes},
    };
  }

  JsonObject operator()(const TemplateReady& event) const {
    JsonObject members{
        plain_key(),
        {"assembly_excluding_pow_us", event.assembly_excluding_pow_us},
        body_commitment(),
        parent_id(),
        {"template_header_id_is_mined_block_id", false},
        {"template_id", to_hex(event.template_id)},
        {"validity_basis", "fully_verified_current_parent_state"},
    };
    if (event.timing) members.push_back({"template_timing_us", json(*event.timing)});
    return members;
  }
  JsonObject operator()(const TemplateFirstHash& event) const {
    return {
        plain_key(),
        {"event_timestamp_basis", "first_hash_start_monotonic"},
        parent_id(),
        {"template_header_id_is_mined_block_id", false},
        {"template_id", to_hex(event.template_id)},
        {"template_timing_us", json(event.timing)},
    };
  }
};

}  // namespace

std::string_view kind(const BlockEvent& event) {
  constexpr std::array<std::string_view, std::variant_size_v<BlockEvent>> names = {
      "native-block-produced",         "native-solution-discarded",    "native-solution-unresolved",
      "native-block-durably-accepted", "native-header-qualified",      "native-header-forwarded",
      "native-body-fetch-observed",    "native-piece-source-observed", "native-miner-direct-push",
      "native-template-ready",         "native-template-first-hash",
  };
  return names.at(event.index());
}

JsonObject own_members(const BlockEvent& event, const EventContext& context) {
  return std::visit(OwnMembers{context, kind(event)}, event);
}

}  // namespace korvane::service_files
