#include "node/sync/sessions/dial_choice.hpp"

#include <set>

#include "node/mesh/discovery/network_group.hpp"

namespace korvane::sync {

std::vector<Reach> first_in_each_network(std::vector<Reach> candidates, const Backoff& backoff,
                                         Instant now) {
  std::set<mesh::NetworkGroup> networks;
  std::erase_if(candidates, [&](const Reach& peer) {
    return backoff.waits({peer.peer(), Purpose::session}, now) ||
           !networks.insert(mesh::network_group(peer.address.ip)).second;
  });
  return candidates;
}

}  // namespace korvane::sync
