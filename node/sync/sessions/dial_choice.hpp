#pragma once

#include <vector>

#include "node/sync/sessions/backoff.hpp"

namespace korvane::sync {

// Whom of these mesh peers to dial now: the first in each network, so that no owner of many
// addresses surrounds the node. Whoever could not be reached lately keeps nobody else waiting.
std::vector<Reach> first_in_each_network(std::vector<Reach> candidates, const Backoff& backoff,
                                         Instant now);

// A peer of the mesh to whom this node may open a body lane, or has opened one.
struct BodyLanePeer {
  Reach reach;
  bool vouched_for = false;  // by the operator or the network's policy
};
// To whom of the first to open one beside the lanes that there are. Two are enough; strangers come
// last, and nobody who is vouched for waits for them.
std::vector<Reach> next_body_lanes(std::vector<BodyLanePeer> missing,
                                   std::vector<BodyLanePeer> open);

}  // namespace korvane::sync
