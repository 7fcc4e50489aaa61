#include "node/sync/connection_registry/observation.hpp"

#include <algorithm>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::sync {

namespace {

template <class T>
JsonValue json_of(const std::optional<T>& value, Instant origin) {
  return value ? value->json(origin) : JsonValue();
}

JsonValue exit_causes(const std::array<std::uint64_t, EXIT_CAUSES>& counters) {
  JsonObject causes;
  for (std::size_t i = 0; i < counters.size(); ++i) {
    causes.push_back({std::string(text(static_cast<ExitCause>(i))), counters[i]});
  }
  return causes;
}

}  // namespace

JsonValue WorkerExit::json(Instant origin) const {
  return JsonObject{{"close_cause", text(cause)},
                    {"close_direction", direction(cause)},
                    {"code", text(code)},
                    {"failures", failures},
                    {"lane", lane},
                    {"outbound", outbound},
                    {"phase", phase},
                    {"retry_until_monotonic_ns", time_json(retry_until, origin)}};
}

JsonValue Disconnect::json(Instant origin) const {
  const RoundRecord* const round = session.rounds.latest();
  return JsonObject{
      {"close_cause", text(cause)},
      {"close_direction", direction(cause)},
      {"code", code ? JsonValue(text(*code)) : JsonValue()},
      {"initiator", session.initiator},
      {"last_round", round == nullptr ? JsonValue() : round->json(session.ordinal, origin)},
      {"latest_fetch", session.latest_fetch_json(origin)},
      {"ordinal", session.ordinal},
      {"phase", phase}};
}

JsonValue PlannedRenewal::json(Instant origin) const {
  return JsonObject{{"at_monotonic_ns", time_json(at, origin)}, {"ordinal", ordinal}};
}

JsonObject NetworkObservation::json(Instant origin) const {
  JsonArray connections, rounds;
  for (const SessionRecord& session : sessions) {
    connections.push_back(session.json(origin));
    session.rounds.append_json(rounds, session.ordinal, origin);
  }
  JsonObject members{
      {"closed_history_complete", false},
      {"connections", std::move(connections)},
      {"disconnections", totals.disconnections},
      {"exact_readiness_transitions", false},
      {"freshness_ns", "300000000000"},
      {"invalidations", totals.invalidations},
      {"last_disconnect", json_of(totals.last_disconnect, origin)},
      {"last_planned_renewal", json_of(totals.last_planned_renewal, origin)},
      {"last_worker_exit", json_of(totals.last_worker_exit, origin)},
      {"observed_monotonic_ns", time_json(observed, origin)},
      {"planned_renewals", totals.planned_renewals},
      {"rounds", std::move(rounds)},
      {"scope", "sampled_snapshot"},
      {"worker_exit_causes", exit_causes(totals.worker_exit_causes)},
      {"worker_exits", totals.worker_exits},
  };
  if (mesh_sessions) {
    const auto& [inbound, outbound, reserved] = *mesh_sessions;
    members.push_back(
        {"mesh_sessions", JsonObject{{"inbound", inbound},
                                     {"omitted_from_sample",
                                      saturating_sub(inbound + outbound + reserved, MOST_SESSIONS)},
                                     {"outbound", outbound},
                                     {"reserved", reserved}}});
  }
  if (totals.mesh_discovery) members.push_back({"mesh_discovery", *totals.mesh_discovery});
  if (seed_sessions) members.push_back({"automatic_bootstrap_sessions", *seed_sessions});
  if (pinned_only) {
    members.push_back({"pinned_only", JsonObject{{"configured", pinned_only->configured},
                                                 {"connected", pinned_only->connected},
                                                 {"reason", pinned_only->reason}}});
  }
  std::ranges::sort(members, {}, &JsonMember::key);
  return members;
}

}  // namespace korvane::sync
