#include "chain/ledger/receipts/output_origins.hpp"

#include <gtest/gtest.h>

#include <map>

#include "chain/ledger/testing/sample_block.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

TEST(OutputOrigins, NamesThePlaceOfEachOutput) {
  const FixtureNetwork network;
  const SampleBlock sample(network, 7, {.proof_bytes = 1});
  const BodyParts parts = sample.body_parts();
  ReceiptBlock block{
      .header = {.chain_id = parts.network_id, .height = 7, .target = {{1}}},
      .rewards = parts.rewards,
      .issuances = parts.issuances,
  };
  for (const auto& transaction : parts.transactions)
    block.transactions.push_back(transaction.record);
  for (const auto& claim : parts.fund_claims) block.fund_claims.push_back(claim.spend);

  const std::vector<OutputOrigin> origins = output_origins(block).value();
  const std::vector<EncodedDigest> outputs = block.outputs().value();
  ASSERT_EQ(origins.size(), outputs.size());
  EXPECT_TRUE(std::ranges::is_sorted(origins, {}, &OutputOrigin::commitment));
  std::map<EncodedDigest, OutputOrigin> by_commitment;
  for (const OutputOrigin& origin : origins) {
    EXPECT_EQ(origin.height, 7u);
    EXPECT_EQ(origin.block_id, block.header.id());
    by_commitment.emplace(origin.commitment, origin);
  }

  const std::size_t issued = 3 * block.transactions.size();
  const std::size_t rewards = issued + 3 * block.issuances.size();
  const std::size_t claims = rewards + block.rewards.size();
  const auto source = [&](std::size_t output) { return by_commitment.at(outputs[output]).source; };
  const Id statement_id = block.transactions[1].statement_id(parts.network_id);
  EXPECT_EQ(source(5), decltype(source(0))(OutputOrigin::Transaction{2, 1, statement_id}));
  EXPECT_EQ(source(issued + 4), decltype(source(0))(OutputOrigin::Issuance{
                                    1, 1, block.issuances[1].declaration.binding()}));
  EXPECT_EQ(source(rewards), decltype(source(0))(OutputOrigin::Reward{0}));
  EXPECT_EQ(source(claims + 1), decltype(source(0))(OutputOrigin::FundClaim{
                                    block.fund_claims[1].account, 1, block.fund_claims[1].nonce}));

  block.transactions.back().public_.bytes[3] = 0xff;
  EXPECT_EQ(refusal(output_origins(block)), "origin_transaction");
  block.header.target = {};
  EXPECT_EQ(refusal(output_origins(block)), "origin_header");
}

}  // namespace
}  // namespace korvane::ledger
