#include "chain/ledger/economics/fund_allocation.hpp"

#include <algorithm>
#include <numeric>
#include <utility>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::ledger {

EconomicsResult<FundAllocation> FundAllocation::new_bps(std::vector<std::uint16_t> shares_bps,
                                                        std::uint8_t remainder_member) {
  const std::size_t members = shares_bps.size();
  if (members == 0 || members > MOST_MEMBERS || remainder_member >= members ||
      std::ranges::count(shares_bps, 0) != 0 ||
      std::accumulate(shares_bps.begin(), shares_bps.end(), std::uint32_t{0}) != 10000) {
    return std::unexpected(EconomicsError::invalid_parameters);
  }
  return FundAllocation(std::move(shares_bps), remainder_member);
}

FundAllocation FundAllocation::with_revised_split() const {
  FundAllocation revised = *this;
  revised.revised_split_ = true;
  return revised;
}

std::vector<std::uint64_t> FundAllocation::credits(std::uint64_t subsidy) const {
  // The result is only a part of the subsidy, so it fits in 64 bits.
  const auto fund = static_cast<std::uint64_t>(U128{subsidy} * (revised_split_ ? 12 : 10) / 100);
  std::vector<std::uint64_t> credits;
  credits.reserve(members());
  std::uint64_t rest = fund;
  for (const std::uint16_t share : shares_bps_) {
    credits.push_back(static_cast<std::uint64_t>(U128{fund} * share / 10000));
    rest -= credits.back();
  }
  credits[remainder_member_] += rest;
  return credits;
}

}  // namespace korvane::ledger
