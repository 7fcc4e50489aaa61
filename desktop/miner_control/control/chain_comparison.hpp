#pragma once

#include "desktop/miner_control/run/status_frame.hpp"
#include "desktop/wallet/session/background_sync.hpp"
#include "foundation/concurrency/time/instant.hpp"

namespace korvane::miner {

// Whether the node is on another chain than the one that the wallet has verified, or far behind it
// without coming closer. Each of them sees a new block later than the other, and blocks are
// replaced now and then: only what lasts for minutes counts.
class ChainComparison {
 public:
  void compare(const std::optional<Frame>& node, const std::optional<wallet::AppliedView>& wallet,
               Instant now);
  // True once: what the wallet knows may be old, and it should look again.
  bool asks_wallet(Instant now);
  bool differs(Instant now) const;

 private:
  std::optional<Instant> since_;
  bool asked_ = false;
  std::uint64_t distance_ = 0;  // how many blocks the node lacked the last time
};

}  // namespace korvane::miner
