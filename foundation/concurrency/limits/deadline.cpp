#include "foundation/concurrency/limits/deadline.hpp"

#include <algorithm>
#include <utility>

namespace korvane {

Deadline::Deadline(std::chrono::nanoseconds limit, Cancellation cancellation)
    : Deadline(std::chrono::steady_clock::now(), limit, std::move(cancellation)) {}

Deadline::Deadline(Instant start, std::chrono::nanoseconds limit, Cancellation cancellation)
    : cancellation_(std::move(cancellation)), start_(start), limit_(limit) {}

// The order decides what a caller hears when several things happened. A body that arrived is no
// failure of its source, so that comes first.
IoResult<> Deadline::check_at(Instant now) const {
  constexpr auto cancelled_text = "native admission cancelled";
  if (received_ && received_->cancelled())
    return io_fail(IoError::Kind::timed_out, "body already received");

  bool cancelled = cancellation_.cancelled() || (lease_ && lease_->cancelled());
  if (forwarding_) {
    const auto& [candidate, first, second] = *forwarding_;
    if (candidate.closed() || candidate.source.cancelled() || candidate.hub.cancelled() ||
        first.cancelled() || second.cancelled()) {
      return io_fail(IoError::Kind::timed_out, cancelled_text);
    }
    if (candidate.taken_over()) cancelled = false;
  }
  if (cancelled) return io_fail(IoError::Kind::timed_out, cancelled_text);

  if (elapsed(start_, now) >= limit_)
    return io_fail(IoError::Kind::timed_out, "native operation deadline");
  if (progress_) return progress_->progress.check(progress_->pace, now);
  return {};
}

Instant Deadline::expires_at() const { return saturating_add(start_, limit_); }

IoResult<> Deadline::received(std::uint64_t bytes, Instant now) const {
  if (!progress_) return {};
  return progress_->progress.received(bytes, now);
}

Deadline Deadline::with_limit(std::chrono::nanoseconds limit) const {
  Deadline copy = *this;
  copy.limit_ = limit;
  return copy;
}

Deadline Deadline::capped_at(Instant end) const {
  Deadline copy = *this;
  copy.limit_ = std::min(limit_, elapsed(start_, end));
  return copy;
}

Deadline Deadline::until_body_read_complete(Cancellation received) const {
  Deadline copy = *this;
  copy.received_ = std::move(received);
  return copy;
}

Deadline Deadline::for_body_lease(Instant start, Instant end, Cancellation lease) const {
  Deadline copy = *this;
  copy.start_ = start;
  copy.limit_ = elapsed(start, std::min(expires_at(), end));
  copy.lease_ = std::move(lease);
  return copy;
}

Deadline Deadline::with_progress(ReadProgress progress, const ReadPace& pace) const {
  Deadline copy = *this;
  copy.progress_ = ProgressWatch{std::move(progress), pace};
  return copy;
}

Deadline Deadline::with_forwarding(ForwardingGuard forwarding) const {
  Deadline copy = *this;
  copy.forwarding_ = std::move(forwarding);
  return copy;
}

}  // namespace korvane
