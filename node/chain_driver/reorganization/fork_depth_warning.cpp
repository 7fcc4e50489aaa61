#include "node/chain_driver/reorganization/fork_depth_warning.hpp"

#include <algorithm>

namespace korvane::chain_driver {

std::optional<ForkDepthWarning> ForkDepthWarning::from_path(
    const chain_store::branches::CandidatePath& path, Instant now) {
  constexpr std::uint64_t ORDINARY = 11;
  if (path.depth() <= ORDINARY || path.attached.empty()) return std::nullopt;
  ForkDepthWarning warning{
      {path.detached.back(), path.attached.front()}, path.depth(), path.fork.height, now};
  std::ranges::sort(warning.fork);
  return warning;
}

std::optional<JsonValue> ForkDepthWarning::status_at(Instant now) const {
  if (elapsed(observed, now) >= std::chrono::seconds(120)) return std::nullopt;
  return JsonObject{{"ancestor_height", ancestor_height},
                    {"depth", depth},
                    {"fork", JsonArray{to_hex(fork[0]), to_hex(fork[1])}}};
}

}  // namespace korvane::chain_driver
