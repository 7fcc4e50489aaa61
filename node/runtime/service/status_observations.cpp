#include "node/runtime/service/status_observations.hpp"

#include <algorithm>

#include "foundation/values/json/json.hpp"

namespace korvane::runtime {

namespace {

constexpr std::string_view ACCEPTANCE = "native_accept_observation";
constexpr std::size_t MOST_ACCEPTANCE_BYTES = 8192;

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
  const auto found = std::ranges::find(status, ACCEPTANCE, &JsonMember::key);
  if (found == status.end()) return;
  JsonObject observation = *found->value.object();
  bound_observation(observation, "recent", MOST_ACCEPTANCE_BYTES);
  found->value = std::move(observation);
}

}  // namespace korvane::runtime
