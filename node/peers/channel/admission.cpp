#include "node/peers/channel/admission.hpp"

#include <utility>

namespace korvane::peers {

AdmissionContext::AdmissionContext(identity::ExpectedPeer expected, Direction direction,
                                   Instant start, Cancellation cancellation,
                                   std::chrono::nanoseconds limit)
    : expected_(std::move(expected)),
      direction_(direction),
      deadline_(start, limit, std::move(cancellation)) {}

ChannelResult<> AdmissionContext::check() const {
  if (!inbound() && !expected_.pinned() && !expected_.admitted_without_pin()) {
    return refuse(ChannelError::rejected);
  }
  return map_error(deadline_.check(), io_error);
}

}  // namespace korvane::peers
