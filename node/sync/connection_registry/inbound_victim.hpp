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
  // What counts outside of a mesh alone.
  Instant arrived;
  bool had_turn = false;  // has been here long enough
  bool delivers = false;  // is sending a block to this node
};

// Whose session ends so that an arrival finds room: the ordinal of one from the network that holds
// most of the places. The older half is safe, and some of those who are useful or alone in their
// network. `key` is random, so that nobody can choose the victim. Nothing if there is nobody.
std::optional<std::uint64_t> inbound_victim(std::span<const InboundSession> sessions,
                                            const FixedBytes<32>& key);

// The same outside of a mesh, where a stranger may know nobody else and would be back at once. So
// they take turns, and the older half stays. A network that has more places than the arrival's
// must give one up at any time. `waits`: the arrival has just had a turn, and others come first.
std::optional<std::uint64_t> next_to_leave(std::span<const InboundSession> sessions,
                                           const mesh::NetworkGroup& arrival, bool waits);

}  // namespace korvane::sync
