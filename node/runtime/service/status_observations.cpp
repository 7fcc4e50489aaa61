#include "node/runtime/service/status_observations.hpp"

#include <algorithm>

#include "foundation/values/json/json.hpp"

namespace korvane::runtime {

namespace {

constexpr std::size_t MOST_ACCEPTANCE_BYTES = 8192;
constexpr std::size_t MOST_ROUNDS_BYTES = 24576;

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
}

}  // namespace korvane::runtime
