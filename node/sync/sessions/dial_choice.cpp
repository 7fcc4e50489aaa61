#include "node/sync/sessions/dial_choice.hpp"

#include <algorithm>
#include <set>

#include "node/mesh/discovery/network_group.hpp"

namespace korvane::sync {

std::vector<Reach> first_in_each_group(std::vector<Reach> candidates, const Backoff& backoff,
                                       Instant now) {
  std::set<mesh::NetworkGroup> groups;
  std::erase_if(candidates, [&](const Reach& peer) {
    return backoff.is_waiting({peer.peer(), Purpose::session}, now) ||
           !groups.insert(mesh::network_group(peer.address.ip)).second;
  });
  return candidates;
}

std::vector<Reach> next_body_lanes(std::vector<BodyLanePeer> missing,
                                   std::vector<BodyLanePeer> open) {
  constexpr std::ptrdiff_t ENOUGH = 2;
  std::ranges::stable_partition(missing, &BodyLanePeer::vouched_for);
  std::vector<Reach> next;
  for (BodyLanePeer& peer : missing) {
    const auto before = std::ranges::count_if(
        open, [&](const BodyLanePeer& other) { return other.vouched_for || !peer.vouched_for; });
    if (before >= ENOUGH) continue;
    next.push_back(peer.reach);
    open.push_back(std::move(peer));
  }
  return next;
}

}  // namespace korvane::sync
