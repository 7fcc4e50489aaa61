#include "chain/proofs/settlement/reward_plan.hpp"

#include <algorithm>

namespace korvane::proofs {

Result<> RewardPlan::validate() const {
  const auto too_early = [&](const RewardAllocation& allocation) {
    return allocation.unlock_height < block_height;
  };
  if (allocations.size() != note_count(mode) || std::ranges::any_of(allocations, too_early)) {
    return fail("reward plan count or unlock height mismatch");
  }
  return {};
}

}  // namespace korvane::proofs
