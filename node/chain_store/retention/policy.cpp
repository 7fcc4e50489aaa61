#include "node/chain_store/retention/policy.hpp"

#include "foundation/values/numbers/arithmetic.hpp"
#include "node/chain_store/store/finality.hpp"

namespace korvane::chain_store::retention {
namespace {

constexpr std::uint64_t LONGEST_STEP = 120;  // seconds
constexpr std::uint64_t CLOCK_TOLERANCE = 3;
constexpr std::uint64_t LONGEST_CHECKPOINT_AGE = 18 * 3600;
constexpr std::uint64_t SERVICE_BLOCKS = 312;
constexpr std::uint64_t SERVICE_SECONDS = 24 * 3600;

}  // namespace

bool Clock::observe(std::uint64_t unix_seconds, std::uint64_t monotonic_seconds) {
  const auto before = std::exchange(last_, Observation{unix_seconds, monotonic_seconds});
  if (!before || unix_seconds < before->unix_seconds ||
      monotonic_seconds < before->monotonic_seconds) {
    return false;
  }
  const std::uint64_t step = monotonic_seconds - before->monotonic_seconds;
  const std::uint64_t shown = unix_seconds - before->unix_seconds;
  const std::uint64_t difference = shown > step ? shown - step : step - shown;
  if (step > LONGEST_STEP || difference >= CLOCK_TOLERANCE) return false;
  const auto credited = checked_add(credited_, step);
  if (credited) credited_ = *credited;
  return credited.has_value();
}

Decision decide(const Policy& policy, std::uint64_t height, const Id& block, const Moment& moment,
                const std::optional<Finality>& finality) {
  const auto below_tip = [&](std::uint64_t blocks) { return saturating_sub(moment.tip, blocks); };
  const auto& checkpoint = moment.checkpoint;
  if (!checkpoint || checkpoint->height == 0 || checkpoint->height > below_tip(CONFIRMATIONS)) {
    return Decision::checkpoint_unavailable;
  }
  if (moment.unix_seconds < checkpoint->published) return Decision::clock_uncertain;
  if (moment.unix_seconds - checkpoint->published > LONGEST_CHECKPOINT_AGE) {
    return Decision::checkpoint_stale;
  }
  if (!moment.credited) return Decision::clock_uncertain;

  if (height == 0 || height > checkpoint->height) return Decision::retain;
  if (const Miner* const miner = std::get_if<Miner>(&policy)) {
    const bool old = miner->blocks >= Miner::LEAST_BLOCKS && height <= below_tip(miner->blocks);
    return old ? Decision::prune : Decision::retain;
  }
  const bool served = height <= below_tip(SERVICE_BLOCKS) && finality && finality->block == block &&
                      moment.credited_seconds >= finality->credited_at &&
                      moment.credited_seconds - finality->credited_at >= SERVICE_SECONDS;
  return served ? Decision::prune : Decision::retain;
}

}  // namespace korvane::chain_store::retention
