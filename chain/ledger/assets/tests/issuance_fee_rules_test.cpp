#include "chain/ledger/assets/issuance_fee_rules.hpp"

#include <gtest/gtest.h>

#include "chain/ledger/testing/governors.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

GovernanceState with(const IssuanceFeeParameters& fee, std::uint8_t destination) {
  GovernanceGenesis genesis = known_governance();
  genesis.issuance_fee = fee;
  genesis.issuance_fee_destination = unread_address(destination);
  return GovernanceState::create(genesis).value();
}

}  // namespace

TEST(IssuanceFeeRules, TheFixedFeeBelongsToTheRevisedEconomy) {
  const GovernanceState governed = with(GOVERNED_ISSUANCE_FEE, 1);
  const GovernanceState fixed = with(FIXED_ISSUANCE_FEE, 1);
  Config first;
  first.fund_allocation = FundAllocation::new_bps({10000}, 0).value();
  Config revised = first;
  revised.fund_allocation = first.fund_allocation->with_revised_split();
  revised.issuance = {unread_address(1).owner().to_bytes(), 1, 1};

  const std::string differs = "issuance fee policy differs from sealed economic rules";
  EXPECT_EQ(refusal(check_fixed_issuance_config(governed, first)), "");
  EXPECT_EQ(refusal(check_fixed_issuance_config(governed, revised)), differs);
  EXPECT_EQ(refusal(check_fixed_issuance_config(fixed, first)), differs);
  EXPECT_EQ(refusal(check_fixed_issuance_config(fixed, revised)), "");
  revised.issuance->fee_owner.bytes[0] += 1;
  EXPECT_EQ(refusal(check_fixed_issuance_config(fixed, revised)),
            "fixed issuance fee owner differs from genesis");

  const GovernanceState elsewhere = with(FIXED_ISSUANCE_FEE, 2);
  EXPECT_EQ(refusal(check_fixed_issuance_genesis(elsewhere, governed)), "");
  EXPECT_EQ(refusal(check_fixed_issuance_genesis(fixed, fixed)), "");
  for (const GovernanceState& state : {elsewhere, governed}) {
    EXPECT_EQ(refusal(check_fixed_issuance_genesis(state, fixed)),
              "fixed issuance fee destination differs from genesis");
  }
}

}  // namespace korvane::ledger
