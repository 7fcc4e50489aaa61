#include "node/peers/bodies/transfer_plan.hpp"

namespace korvane::peers::propagation {

Deadline TransferBounds::deadline() const {
  const Deadline own(start, window, cancelled);
  return claim ? claim->cap(own) : own;
}

TransferResult<> TransferBounds::check(Instant now) const {
  if (elapsed(start, now) >= window || (claim && now >= claim->end)) {
    return refuse(TransferError::expired);
  }
  if (cancelled.is_cancelled() || (claim && claim->cancelled.is_cancelled())) {
    return refuse(TransferError::cancelled);
  }
  return {};
}

}  // namespace korvane::peers::propagation
