#include "node/sync/connection_registry/session_record.hpp"

#include <limits>

namespace korvane::sync {

JsonValue head_json(const std::optional<Head>& head) {
  if (!head) return nullptr;
  return JsonObject{{"height", head->height}, {"id", to_hex(head->block_id)}};
}

JsonValue time_json(std::optional<Instant> at, Instant origin) {
  return ledger::monotonic_ns(at, origin);
}

JsonValue RoundRecord::json(std::uint64_t connection, Instant origin) const {
  JsonArray spans;
  for (const PhaseSpan& phase : phases) {
    spans.push_back(JsonArray{time_json(phase.started, origin), time_json(phase.finished, origin),
                              static_cast<std::uint64_t>(phase.outcome)});
  }
  return JsonObject{{"accepted", accepted},
                    {"checked_head", head_json(checked_head)},
                    {"connection", connection},
                    {"phases", std::move(spans)},
                    {"sequence", sequence}};
}

bool RecentRounds::begin(Instant now) {
  if (started_ == std::numeric_limits<std::uint64_t>::max()) return false;
  RoundRecord& round = rounds_[started_ % MOST];
  round = {};
  round.sequence = ++started_;
  round.phases[0] = {now, std::nullopt, PhaseSpan::Outcome::running};
  return true;
}

RoundRecord* RecentRounds::latest() {
  return started_ == 0 ? nullptr : &rounds_[(started_ - 1) % MOST];
}

void RecentRounds::append_json(JsonArray& rounds, std::uint64_t connection, Instant origin) const {
  for (std::uint64_t i = overwritten(); i < started_; ++i) {
    rounds.push_back(rounds_[i % MOST].json(connection, origin));
  }
}

JsonValue SessionRecord::latest_fetch_json(Instant origin) const {
  return latest_fetch ? latest_fetch->json(origin) : JsonValue();
}

JsonValue SessionRecord::json(Instant origin) const {
  return JsonObject{{"caught_up", caught_up},
                    {"checkpoint_head", head_json(checkpoint_head)},
                    {"completed_head", head_json(completed_head)},
                    {"initiator", initiator},
                    {"last_complete", time_json(last_complete, origin)},
                    {"latest_fetch", latest_fetch_json(origin)},
                    {"ordinal", ordinal},
                    {"overwritten_fetches", overwritten_fetches},
                    {"overwritten_rounds", rounds.overwritten()},
                    {"unavailable", unavailable}};
}

}  // namespace korvane::sync
