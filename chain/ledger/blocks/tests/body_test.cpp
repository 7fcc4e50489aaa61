#include "chain/ledger/blocks/body.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/headers/header.hpp"
#include "chain/ledger/testing/sample_block.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

constexpr std::uint64_t HEIGHT = 9;

struct Sample {
  FixtureNetwork network;
  SampleBlock block = SampleBlock(network, HEIGHT);
  BodyPolicy policy = network.genesis.body_policy();

  Result<Body> decode(ByteView bytes) const { return decode(bytes, policy); }
  Result<Body> decode(ByteView bytes, const BodyPolicy& by) const {
    return Body::decode(Bytes(bytes.begin(), bytes.end()), block.block.network_id, HEIGHT, by);
  }
};

const Sample& sample() {
  static const Sample sample;
  return sample;
}

TEST(Body, IsOneBufferWithEverythingInIt) {
  const Body built = Body::encode(sample().block.body_parts(), sample().policy).value();
  Body decoded = sample().decode(built.bytes()).value();
  const Body body = std::move(decoded);  // moves the buffer too, so the views stay valid
  EXPECT_TRUE(equal(body.bytes(), built.bytes()));
  EXPECT_EQ(body.commitment(), built.commitment());
  EXPECT_EQ(body.commitment(), body_commitment(built.bytes(), built.bytes().size()).value());

  const BodyParts& parts = body.parts();
  const Block& block = sample().block.block;
  EXPECT_EQ(parts.rewards, block.rewards);
  EXPECT_EQ(parts.fund_claims, sample().block.fund_claims);
  EXPECT_EQ(parts.governance_actions, sample().block.governance_actions);
  EXPECT_EQ(parts.issuances, block.issuances);
  ASSERT_EQ(parts.transactions.size(), 16u);
  for (std::size_t i = 0; i < 16; ++i) {
    EXPECT_EQ(parts.transactions[i].record, block.transactions[i].record);
    EXPECT_TRUE(equal(parts.transactions[i].proof, block.transactions[i].proof));
    EXPECT_EQ(body.statement_ids()[i], parts.transactions[i].record.statement_id(block.network_id));
    for (const Body* const each : {&built, &body}) {
      const ByteView proof = each->parts().transactions[i].proof;
      EXPECT_GT(proof.data(), each->bytes().data());
      EXPECT_LT(proof.data(), each->bytes().data() + each->bytes().size());
    }
  }
  EXPECT_TRUE(equal(parts.settlement_proof, block.settlement_proof));
}

TEST(Body, IsRefusedWhenItsBytesAreDamaged) {
  const Bytes bytes = [] {
    const Body body = Body::encode(sample().block.body_parts(), sample().policy).value();
    return Bytes(body.bytes().begin(), body.bytes().end());
  }();
  constexpr std::size_t rewards = 85, claims = rewards + 6 * 1361, actions = claims + 2 * 6861;
  const std::size_t action = 4 + load_le<std::uint32_t>(&bytes[actions]);
  const std::size_t issuances = actions + 2 * action;
  const std::size_t settlement = bytes.size() - 64;
  const std::size_t last_transaction = settlement - 2288;

  const struct {
    std::string text;
    std::function<void(Bytes&)> damage;
  } cases[] = {
      {"versioned body byte bound", [](Bytes& b) { b.resize(84); }},
      {"versioned body format, network, height or profile differs", [](Bytes& b) { b[0] = 0; }},
      {"versioned body format, network, height or profile differs", [](Bytes& b) { b[4] = 2; }},
      {"versioned body format, network, height or profile differs", [](Bytes& b) { b[6] = 9; }},
      {"versioned body format, network, height or profile differs", [](Bytes& b) { b[38] = 8; }},
      {"versioned body format, network, height or profile differs", [](Bytes& b) { b[46] ^= 1; }},
      {"unknown versioned reward mode", [](Bytes& b) { b[80] = 2; }},
      {"versioned body count bound", [](Bytes& b) { b[78] = 17; }},
      {"versioned body count bound", [](Bytes& b) { b[81] = 1; }},
      {"versioned body count bound", [](Bytes& b) { b[82] = 9; }},
      {"versioned body count bound", [](Bytes& b) { b[83] = 33; }},
      {"versioned body count bound", [](Bytes& b) { b[84] = 5; }},
      {"noncanonical body reward commitment", [](Bytes& b) { b[rewards + 3] = 0xff; }},
      {"duplicate reward commitment",
       [](Bytes& b) { std::copy_n(&b[rewards], 48, &b[rewards + 1361]); }},
      {"fee output duplicates miner reward",
       [](Bytes& b) { std::copy_n(&b[rewards], 48, &b[claims - 1361]); }},
      {"unsupported or noncanonical public fund claim", [](Bytes& b) { b[claims] = 0; }},
      {"noncanonical public fund claim order or context", [](Bytes& b) { b[claims + 38] = 8; }},
      {"noncanonical public fund claim order or context", [](Bytes& b) { b[claims + 46] = 1; }},
      {"body record byte bound", [](Bytes& b) { store_le(&b[actions], 0u); }},
      {"body record byte bound", [](Bytes& b) { store_le(&b[actions], 16385u); }},
      {"noncanonical governance action order or context",
       [=](Bytes& b) { std::copy_n(&b[actions], action, &b[actions + action]); }},
      {"body record byte bound", [=](Bytes& b) { store_le(&b[issuances], 534182u); }},
      {"body record byte bound", [=](Bytes& b) { store_le(&b[last_transaction], 657545u); }},
      {"truncated body bytes", [=](Bytes& b) { store_le(&b[last_transaction], 657544u); }},
      {"noncanonical transaction order or proof bound",
       [=](Bytes& b) { std::copy_n(&b[last_transaction - 2288], 2288, &b[last_transaction]); }},
      {"body record byte bound", [=](Bytes& b) { store_le(&b[settlement], 655361u); }},
      {"trailing versioned body bytes", [](Bytes& b) { b.push_back(0); }},
      {"truncated body bytes", [](Bytes& b) { b.pop_back(); }},
  };
  for (const auto& [text, damage] : cases) {
    Bytes damaged = bytes;
    damage(damaged);
    EXPECT_EQ(refusal(sample().decode(damaged)), text);
  }

  BodyPolicy policy = sample().policy;
  policy.reduced_minimum = false;
  EXPECT_EQ(refusal(sample().decode(bytes, policy)), "versioned body count bound");
  policy = sample().policy;
  policy.maximum_body_bytes = bytes.size() - 1;
  EXPECT_EQ(refusal(sample().decode(bytes, policy)), "versioned body byte bound");
  policy.profile = {};
  EXPECT_EQ(refusal(sample().decode(bytes, policy)), "invalid local versioned body policy");
}

TEST(Body, IsNotBuiltFromWrongParts) {
  const struct {
    std::string text;
    std::function<void(BodyParts&)> damage;
  } cases[] = {
      {"invalid versioned body context or count", [](BodyParts& p) { p.height = 0; }},
      {"invalid versioned body context or count", [](BodyParts& p) { p.network_id = {}; }},
      {"invalid versioned body context or count", [](BodyParts& p) { p.rewards.resize(1); }},
      {"invalid versioned body context or count", [](BodyParts& p) { p.transactions.resize(15); }},
      {"noncanonical fee output commitment",
       [](BodyParts& p) { p.fee_output.commitment.bytes.fill(0xff); }},
      {"versioned settlement proof byte bound", [](BodyParts& p) { p.settlement_proof = {}; }},
      {"noncanonical public fund claim order or context",
       [](BodyParts& p) { std::swap(p.fund_claims[0], p.fund_claims[1]); }},
      {"noncanonical governance action order or context",
       [](BodyParts& p) { std::swap(p.governance_actions[0], p.governance_actions[1]); }},
      {"noncanonical issuance order or context",
       [](BodyParts& p) { std::swap(p.issuances[0], p.issuances[1]); }},
      {"noncanonical issuance order or context",
       [](BodyParts& p) { p.issuances[0].declaration.network = {}; }},
      {"noncanonical transaction order or proof bound",
       [](BodyParts& p) { std::swap(p.transactions[0], p.transactions[1]); }},
      {"noncanonical transaction order or proof bound",
       [](BodyParts& p) { p.transactions[0].proof = {}; }},
  };
  for (const auto& [text, damage] : cases) {
    BodyParts parts = sample().block.body_parts();
    damage(parts);
    EXPECT_EQ(refusal(Body::encode(std::move(parts), sample().policy)), text);
  }
}

}  // namespace
}  // namespace korvane::ledger
