#include "node/sync/connection_registry/peer_readiness.hpp"

#include <array>
#include <cstddef>

namespace korvane::sync {

std::string_view code(PeerReadiness readiness) {
  static constexpr std::array<std::string_view, 9> CODES{
      "ready",
      "no_connected_peers",
      "no_completed_peer_round",
      "peer_round_stale",
      "peer_round_head_mismatch",
      "peer_round_head_unavailable",
      "peer_catchup_in_progress",
      "peer_clock_differs",
      "peer_blocks_removed",
  };
  return CODES.at(static_cast<std::size_t>(readiness));
}

}  // namespace korvane::sync
