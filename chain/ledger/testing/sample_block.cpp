#include "chain/ledger/testing/sample_block.hpp"

#include <algorithm>

#include "chain/ledger/testing/issuer.hpp"
#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

RewardRecord sample_reward(std::uint32_t number) {
  RewardRecord reward;
  reward.commitment = proofs::digest_from(500 + number).to_bytes();
  reward.payment.view_tag = 9;
  return reward;
}

Id binding_of(const IssuanceRecord& record) { return record.declaration.binding(); }

}  // namespace

SampleTransaction::SampleTransaction(const Id& network_id, std::uint32_t number,
                                     std::size_t proof_bytes) {
  proofs::PublicTransaction shown;
  const auto digest = [number](std::uint32_t which) {
    return proofs::digest_from(10'000 + 10 * number + which);
  };
  shown.nullifiers = {digest(0), digest(1)};
  shown.commitments = {digest(2), digest(3), digest(4)};
  sidecar.fee = 1000 + number;
  sidecar.blind.fill(proofs::Field(number + 1));

  PublicRecord& record = transaction.record;
  record.fee_commitment = proofs::Hasher::fee_commitment(sidecar.fee, sidecar.blind).to_bytes();
  record.anchor_tip.bytes.fill(0x11);
  record.anchor_height = 5;
  record.public_ = shown.encode();
  sidecar.statement_id = record.statement_id(network_id);
  transaction.proof = Bytes(proof_bytes, static_cast<std::uint8_t>(number));
}

SampleBlock::SampleBlock(const FixtureNetwork& network, std::uint64_t height, Size size) {
  const Id& network_id = network.genesis.rules().network_id;
  std::vector<SampleTransaction> transactions;
  for (std::uint32_t i = 0; i < size.slots; ++i) {
    transactions.emplace_back(network_id, i, size.proof_bytes);
  }
  std::ranges::sort(transactions, {},
                    [](const SampleTransaction& each) { return each.sidecar.statement_id; });
  for (SampleTransaction& each : transactions) {
    block.transactions.push_back(std::move(each.transaction));
  }
  block.reward_mode = proofs::RewardMode::holder;
  for (std::uint32_t i = 0; i < 5; ++i) block.rewards.push_back(sample_reward(i));
  for (std::uint8_t member = 0; member < FixtureNetwork::MEMBERS; ++member) {
    fund_claims.push_back(network.fund.claim(member, 0, 1000, height));
    block.fund_payouts.push_back(fund_claims.back().spend);
  }
  const Issuer issuer;
  for (const std::uint64_t sequence : {1u, 2u}) {
    block.issuances.push_back(issuer.issue(network_id, sequence, proofs::digest_from(1)).record);
  }
  std::ranges::sort(block.issuances, {}, binding_of);
  block.settlement_proof = Bytes(60, 7);
  block.network_id = network_id;
  block.height = height;
  block.parent_id.bytes.fill(0x22);
  block.timestamp = 1 + 300 * height;
  block.target = network.genesis.rules().genesis_target;
  block.nonce = 3;
  for (const std::uint64_t sequence : {7u, 9u}) {
    governance_actions.push_back(
        network.governors.sign({network_id, sequence, IssuanceFeeProposal{7000000000}}));
  }
}

BodyParts SampleBlock::body_parts() const {
  BodyParts parts;
  parts.network_id = block.network_id;
  parts.height = block.height;
  parts.reward_mode = block.reward_mode;
  parts.rewards = block.rewards;
  parts.fund_claims = fund_claims;
  parts.governance_actions = governance_actions;
  parts.issuances = block.issuances;
  for (const Transaction& transaction : block.transactions) {
    parts.transactions.push_back(transaction.borrow());
  }
  parts.settlement_proof = block.settlement_proof;
  return parts;
}

Bytes encode_stream(const Block& block) {
  ByteWriter writer;
  writer.text("PMNB").u16(4).text(proofs::SUITE_ID).bytes(block.network_id).u64(block.height);
  writer.bytes(block.parent_id).u64(block.timestamp).bytes(block.target).u64(block.nonce);
  writer.u16(static_cast<std::uint16_t>(block.transactions.size()));
  writer.u8(static_cast<std::uint8_t>(block.reward_mode));
  writer.u8(static_cast<std::uint8_t>(block.fund_payouts.size()));
  writer.u8(static_cast<std::uint8_t>(block.issuances.size()));
  const auto write_long = [&writer](ByteView bytes) {
    writer.u32(static_cast<std::uint32_t>(bytes.size())).bytes(bytes);
  };
  for (const Transaction& transaction : block.transactions) {
    write_long(transaction.encode_envelope(block.network_id).value());
  }
  for (const RewardRecord& reward : block.rewards) writer.bytes(reward.encode());
  for (const FundSpend& payout : block.fund_payouts) writer.bytes(payout.encode());
  for (const IssuanceRecord& issuance : block.issuances) write_long(issuance.encode().value());
  write_long(block.settlement_proof);
  return std::move(writer).take();
}

}  // namespace korvane::ledger
