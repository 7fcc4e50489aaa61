#include "chain/proofs/settlement/settlement_witness.hpp"

#include <fmt/format.h>

#include "chain/proofs/settlement/settlement_statement.hpp"
#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {
namespace {

std::vector<Digest> fee_commitments(const SettlementWitness& witness) {
  std::vector<Digest> result;
  result.reserve(witness.capacity());
  for (const SettlementSlot& slot : witness.slots) result.push_back(slot.commitment);
  return result;
}

}  // namespace

std::string text(const SettlementError& error) {
  switch (error.kind) {
    using enum SettlementError::Kind;
    case empty_settlement:
      return "EmptySettlement";
    case invalid_reward_plan:
      return "InvalidRewardPlan";
    case miner_asset_not_duv:
      return "MinerAssetNotDuv";
    case duplicate_commitment:
      return fmt::format("DuplicateCommitment {{ index: {} }}", error.index);
    case dummy_fee_non_zero:
      return "DummyFeeNonZero";
    case real_fee_zero:
      return "RealFeeZero";
    case wrong_fee_tier:
      return "WrongFeeTier";
    case commitment_mismatch:
      return fmt::format("CommitmentMismatch {{ index: {} }}", error.index);
    case fee_sum_overflow:
      return "FeeSumOverflow";
    case reward_overflow:
      return "RewardOverflow";
    case miner_unlock_overflow:
      return "MinerUnlockOverflow";
    case miner_amount_mismatch:
      return fmt::format("MinerAmountMismatch {{ expected: {}, actual: {} }}", error.expected,
                         error.actual);
  }
  return {};
}

std::expected<void, SettlementError> SettlementWitness::check() const {
  using enum SettlementError::Kind;
  const auto refuse = [](SettlementError error) { return std::unexpected(error); };

  if (!plan.validate() || rewards.size() != note_count(plan.mode)) {
    return refuse({invalid_reward_plan});
  }
  if (slots.empty()) return refuse({empty_settlement});

  std::uint64_t fees = 0;
  for (std::size_t i = 0; i < slots.size(); ++i) {
    const auto& [commitment, opening] = slots[i];
    for (std::size_t earlier = 0; earlier < i; ++earlier) {
      if (slots[earlier].commitment == commitment) return refuse({duplicate_commitment, i});
    }
    if (Hasher::fee_commitment(opening.fee, opening.blind) != commitment) {
      return refuse({commitment_mismatch, i});
    }
    const auto sum = checked_add(fees, opening.fee);
    if (!sum) return refuse({fee_sum_overflow});
    fees = *sum;
  }

  for (std::size_t i = 0; i < rewards.size(); ++i) {
    if (rewards[i].asset_id != DUV_ASSET_ID) return refuse({miner_asset_not_duv});
    const auto expected = checked_add(plan.allocations[i].amount, i == 0 ? fees : 0);
    if (!expected) return refuse({reward_overflow});
    if (rewards[i].amount != *expected) {
      return refuse({miner_amount_mismatch, 0, *expected, rewards[i].amount});
    }
  }
  return {};
}

Note SettlementWitness::reward_note(std::size_t index) const {
  const RewardNoteWitness& reward = rewards.at(index);
  return {reward.asset_id,
          reward.owner,
          reward.amount,
          plan.allocations.at(index).unlock_height,
          Hasher::reward_rho(plan.block_height, index),
          reward.rseed};
}

std::vector<Digest> SettlementWitness::reward_commitments() const {
  std::vector<Digest> result;
  for (std::size_t i = 0; i < rewards.size(); ++i) {
    result.push_back(Hasher::note_commitment(reward_note(i)));
  }
  return result;
}

std::vector<Field> SettlementWitness::public_inputs() const {
  auto statement = make_settlement_statement(fee_commitments(*this), plan, network,
                                             transaction_list_digest, reward_commitments());
  KORVANE_REQUIRE(statement, "canonical reward context: " + statement.error().text);
  return *std::move(statement);
}

}  // namespace korvane::proofs
