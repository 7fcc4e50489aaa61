#include "chain/proofs/settlement/settlement_air.hpp"

#include <gtest/gtest.h>

#include "chain/proofs/settlement/issuance_air.hpp"
#include "chain/proofs/testing/relation_cases.hpp"
#include "chain/proofs/testing/witnesses.hpp"

namespace korvane::proofs {

// The numbers come from a second implementation of the same rules.
TEST(SettlementAir, HasTheConstraintsOnWhichTheNetworkAgrees) {
  const SettlementAir smallest(1), block(576);
  const IssuanceAir issuance(3, 128);
  const struct {
    const stark::Relation& relation;
    std::size_t width, preprocessed_width, public_values, constraints, height;
    std::uint32_t folded;
  } cases[] = {
      {smallest, 581, 34, 150, 12803, 32, 211927537},
      {block, 581, 609, 7050, 19703, 1024, 1847881189},
      {issuance, 438, 10, 72, 577, 128, 1873248039},
  };
  for (const auto& each : cases) {
    const auto count = stark::count_constraints(each.relation);
    EXPECT_EQ(each.relation.width(), each.width);
    EXPECT_EQ(each.relation.preprocessed_width(), each.preprocessed_width);
    EXPECT_EQ(each.relation.num_public_values(), each.public_values);
    EXPECT_EQ(each.relation.preprocessed_trace().height(), each.height);
    EXPECT_EQ(count.constraints, each.constraints);
    EXPECT_EQ(count.degree, each.relation.max_constraint_degree());
    EXPECT_EQ(fold_constraints(each.relation).value(), each.folded);
  }
  EXPECT_EQ(SettlementAir(2).height(), 32u);
  EXPECT_EQ(SettlementAir(3).height(), 64u);
  EXPECT_EQ(SettlementAir(3, 128).height(), 128u);
  EXPECT_THROW(SettlementAir(0), Fault);
  EXPECT_THROW(SettlementAir(4, 96), Fault);
  EXPECT_EQ(IssuanceAir(1).height(), 8u);
  EXPECT_THROW(IssuanceAir(0), Fault);
  EXPECT_THROW(IssuanceAir(~std::size_t{0} / 5), Fault);
}

TEST(SettlementAir, HoldsForHonestMinersAndIssuersAlone) {
  const std::map<std::string, std::uint32_t> known{
      {"small-block-voyager", 1809224839},
      {"small-block-holder", 221646043},
      {"issuance", 1719631497},
  };
  std::vector<RelationCase> cases = settlement_cases();
  std::ranges::move(issuance_cases(), std::back_inserter(cases));
  for (const RelationCase& each : cases) {
    const stark::Instance instance = each.instance();
    EXPECT_EQ(find_broken_constraint(*each.relation, instance.trace, instance.public_values),
              each.broken)
        << each.name;
    if (const auto folded = known.find(each.name); folded != known.end()) {
      EXPECT_EQ(fold_instance(instance).value(), folded->second) << each.name;
    }
  }
}

TEST(SettlementAir, RefusesFeesThatDoNotFitTheirSum) {
  constexpr std::uint64_t fees[] = {~std::uint64_t{0}, 1};
  const auto witness = settlement_witness(fees, RewardMode::voyager);
  EXPECT_THROW(SettlementAir(2).generate_trace(witness), Fault);
}

}  // namespace korvane::proofs
