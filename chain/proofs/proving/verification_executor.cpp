#include "chain/proofs/proving/verification_executor.hpp"

#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {

std::optional<VerificationExecutor::Permit> VerificationExecutor::try_acquire() {
  const std::scoped_lock held(mutex_);
  if (active_ >= MAXIMUM || waiting_ != 0) return std::nullopt;
  ++active_;
  return Permit(*this, 1);
}

VerificationExecutor::Permit VerificationExecutor::acquire_many(unsigned count) {
  KORVANE_REQUIRE(count <= MAXIMUM, "more permits than there are");
  std::unique_lock held(mutex_);
  ++waiting_;
  released_.wait(held, [&] { return active_ + count <= MAXIMUM; });
  --waiting_;
  active_ += count;
  return Permit(*this, count);
}

void VerificationExecutor::release(unsigned count) {
  if (count == 0) return;
  {
    const std::scoped_lock held(mutex_);
    active_ = saturating_sub(active_, count);
  }
  released_.notify_all();
}

VerificationExecutor& verification_executor() {
  static VerificationExecutor executor;
  return executor;
}

}  // namespace korvane::proofs
