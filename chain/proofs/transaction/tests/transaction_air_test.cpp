#include "chain/proofs/transaction/transaction_air.hpp"

#include <gtest/gtest.h>

#include "chain/proofs/testing/relation_cases.hpp"
#include "chain/proofs/testing/witnesses.hpp"

namespace korvane::proofs {

// The numbers come from a second implementation of the same rules.
TEST(TransactionAir, HasTheConstraintsOnWhichTheNetworkAgrees) {
  const SlotAir slot;
  const TransactionAir transaction;
  const struct {
    const stark::Relation& relation;
    std::size_t width, preprocessed_width, constraints;
    std::uint32_t folded;
  } cases[] = {
      {slot, 1035, 235, 2291, 1439532239},
      {transaction, 1392, 247, 2898, 907971362},
  };
  for (const auto& [relation, width, preprocessed_width, constraints, folded] : cases) {
    const auto count = stark::count_constraints(relation);
    EXPECT_EQ(relation.width(), width);
    EXPECT_EQ(relation.preprocessed_width(), preprocessed_width);
    EXPECT_EQ(relation.num_public_values(), 101u);
    EXPECT_EQ(count.constraints, constraints);
    EXPECT_EQ(count.degree, relation.max_constraint_degree());
    EXPECT_EQ(fold_constraints(relation).value(), folded);
  }
  EXPECT_EQ(fold_instance({transaction.preprocessed_trace(), {}}).value(), 1208539802u);
}

TEST(TransactionAir, TracesWitnessesLikeTheRestOfTheNetwork) {
  const TransactionAir relation;
  const TransactionWitness payment = payment_witness();
  const stark::Instance instance = relation.generate_at_snapshot(payment, 1000);
  EXPECT_EQ(instance.trace.height(), 256u);
  EXPECT_EQ(fold_instance(instance).value(), 150610234u);
  EXPECT_EQ(fold_instance(relation.generate_at_snapshot(padding_witness(), 1000)).value(),
            847466987u);

  const PublicInputs inputs = payment.slot.public_inputs();
  const auto statement =
      statement_for(inputs.nullifiers, inputs.output_commitments, payment.ciphertext_digest,
                    inputs.fee_commitment, payment.anchors_root(), 1000);
  EXPECT_TRUE(std::ranges::equal(instance.public_values, statement));

  TransactionWitness short_path = payment_witness();
  short_path.anchor_path.pop_back();
  EXPECT_THROW(relation.generate_at_snapshot(short_path, 1000), Fault);
}

TEST(TransactionAir, HoldsForHonestSendersAlone) {
  for (const RelationCase& each : transaction_cases()) {
    const stark::Instance instance = each.instance();
    EXPECT_EQ(find_broken_constraint(*each.relation, instance.trace, instance.public_values),
              each.broken)
        << each.name;
  }
}

TEST(TransactionAir, GrowsByIdleRows) {
  EXPECT_EQ(TransactionAir(128).height(), 256u);
  EXPECT_THROW(TransactionAir(384), Fault);
  const TransactionAir tall(512);
  const stark::Instance instance = tall.generate_at_snapshot(payment_witness(), 1000);
  EXPECT_EQ(instance.trace.height(), 512u);
  EXPECT_EQ(find_broken_constraint(tall, instance.trace, instance.public_values), std::nullopt);
}

}  // namespace korvane::proofs
