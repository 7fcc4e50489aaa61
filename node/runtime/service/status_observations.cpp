#include "node/runtime/service/status_observations.hpp"

#include <algorithm>

#include "foundation/values/json/json.hpp"

namespace korvane::runtime {

namespace {

constexpr std::size_t MOST_ACCEPTANCE_BYTES = 8192;
constexpr std::size_t MOST_ROUNDS_BYTES = 24576;
constexpr std::size_t MOST_STATUS_BYTES = 65536;

void bound(JsonObject& status, std::string_view name, std::string_view list, std::size_t most) {
  const auto found = std::ranges::find(status, name, &JsonMember::key);
  if (found == status.end()) return;
  JsonObject observation = *found->value.object();
  bound_observation(observation, list, most);
  found->value = std::move(observation);
}

}  // namespace

void bound_observation(JsonObject& observation, std::string_view list, std::size_t bound) {
  constexpr std::string_view OMITTED = "omitted_by_byte_limit";
  const auto member = [&](std::string_view key) {
    return std::ranges::find(observation, key, &JsonMember::key);
  };
  if (member(OMITTED) == observation.end()) observation.push_back({std::string(OMITTED), 0u});

  std::uint64_t omitted = 0;
  while (to_json(observation).size() >= bound) {
    const auto entries = member(list);
    const JsonArray* all = entries == observation.end() ? nullptr : entries->value.array();
    if (all == nullptr || all->empty()) {
      std::erase_if(observation, [](const JsonMember& detail) {
        return detail.key == "connections" || detail.key == "last_disconnect";
      });
      observation.push_back({"detail_unavailable", "byte_limit"});
      return;
    }
    entries->value = JsonArray(all->begin() + 1, all->end());
    member(OMITTED)->value = ++omitted;
  }
}

void bound_status_observations(JsonObject& status) {
  bound(status, "peer_round_observation", "rounds", MOST_ROUNDS_BYTES);
  bound(status, "native_accept_observation", "recent", MOST_ACCEPTANCE_BYTES);
  const auto drop = [](JsonObject& object, std::initializer_list<std::string_view> names) {
    std::erase_if(object, [&](const JsonMember& member) {
      return std::ranges::find(names, member.key) != names.end();
    });
  };
  const auto drop_within = [&](std::string_view name, std::initializer_list<std::string_view> of) {
    const auto member = std::ranges::find(status, name, &JsonMember::key);
    if (member == status.end() || member->value.object() == nullptr) return;
    JsonObject rest = *member->value.object();
    drop(rest, of);
    member->value = std::move(rest);
  };
  const auto fits = [&] { return to_json(status).size() < MOST_STATUS_BYTES; };
  if (fits()) return;
  drop(status, {"peer_round_observation"});
  drop_within("native_accept_observation", {"omitted_by_byte_limit", "overwritten", "recent"});
  if (fits()) return;
  drop(status, {"sync_progress_runs"});
  if (fits()) return;
  drop_within("mining_accounting", {"recent_templates"});
}

}  // namespace korvane::runtime
