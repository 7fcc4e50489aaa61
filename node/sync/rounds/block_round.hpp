#pragma once

#include "node/sync/header_hub/hub.hpp"
#include "node/sync/rounds/request_server.hpp"

namespace korvane::sync {

// What a round needs beside the peer.
struct RoundContext {
  chain_driver::WithOwner with_owner;
  chain_driver::TryOwner try_owner;  // the same owner
  peers::body_ownership::Registry bodies;
  Hub* headers = nullptr;  // of a node with lanes
};

inline constexpr std::uint32_t BLOCKS_EACH_ROUND = 8;

struct RoundSummary {
  std::uint32_t accepted = 0;  // bodies that came
  std::uint32_t served = 0;    // bodies that went
  // The newest block, if the peer's chain goes no further and does not differ.
  std::optional<peers::BlockPosition> in_sync;
};

// Questions of one session are numbered; each side has its own numbers.
class RequestIds {
 public:
  RoundResult<std::uint64_t> next(std::uint64_t count = 1) {
    if (last_ > std::numeric_limits<std::uint64_t>::max() - count) {
      return round_fail(RoundError::Kind::request_limit);
    }
    return last_ += count;
  }

 private:
  std::uint64_t last_ = 0;
};

// A round brings two nodes to the same chain: the one that has dialled takes the blocks that it
// lacks, then the other one does. Both call their function again and again, one round after the
// other.
RoundResult<RoundSummary> initiate(peers::Peer& peer, const RoundContext& context, RequestIds& ids);
// `first` is the request that has opened the round.
RoundResult<RoundSummary> respond(peers::Peer& peer, const RoundContext& context, RequestIds& ids,
                                  peers::ReceivedRequest first);

}  // namespace korvane::sync
