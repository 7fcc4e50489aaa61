#pragma once

#include <vector>

#include "node/sync/sessions/backoff.hpp"

namespace korvane::sync {

// Whom of these mesh peers to dial now: the first in each network, so that no owner of many
// addresses surrounds the node. Whoever could not be reached lately keeps nobody else waiting.
std::vector<Reach> first_in_each_network(std::vector<Reach> candidates, const Backoff& backoff,
                                         Instant now);

}  // namespace korvane::sync
