#include "chain/proofs/proving/verification_permits.hpp"

#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {

std::optional<VerificationPermits::Permit> VerificationPermits::try_acquire() {
  const std::scoped_lock held(mutex_);
  if (active_ >= MOST_PERMITS || waiting_ != 0) return std::nullopt;
  ++active_;
  return Permit(*this, 1);
}

VerificationPermits::Permit VerificationPermits::acquire(unsigned count) {
  KORVANE_REQUIRE(count <= MOST_PERMITS, "more permits than there are");
  std::unique_lock held(mutex_);
  ++waiting_;
  released_.wait(held, [&] { return active_ + count <= MOST_PERMITS; });
  --waiting_;
  active_ += count;
  return Permit(*this, count);
}

void VerificationPermits::release(unsigned count) {
  if (count == 0) return;
  {
    const std::scoped_lock held(mutex_);
    active_ = saturating_sub(active_, count);
  }
  released_.notify_all();
}

VerificationPermits& verification_permits() {
  static VerificationPermits permits;
  return permits;
}

}  // namespace korvane::proofs
