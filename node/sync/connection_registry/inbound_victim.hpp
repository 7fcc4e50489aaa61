#pragma once

#include <optional>
#include <span>

#include "foundation/concurrency/time/instant.hpp"
#include "node/mesh/discovery/network_group.hpp"

namespace korvane::sync {

// A session of a stranger that has come by itself.
struct InboundSession {
  std::uint64_t ordinal = 0;  // the older, the lower
  mesh::NetworkGroup network_group;
  std::optional<Instant> last_delivery;                // of a block
  std::optional<std::chrono::nanoseconds> round_time;  // of the last round
};

// Whose session ends so that a newcomer finds room: the ordinal of one from the network that holds
// most of the places. The older half is safe, and some of those who are useful or alone in their
// network. `key` is random, so that nobody can choose the victim. Nothing if there is nobody.
std::optional<std::uint64_t> inbound_victim(std::span<const InboundSession> sessions,
                                            const FixedBytes<32>& key);

}  // namespace korvane::sync
