#include "chain/proofs/settlement/settlement_witness.hpp"

#include <fmt/format.h>

#include "chain/proofs/settlement/settlement_statement.hpp"
#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {
namespace {

std::vector<Digest> fee_commitments(const FixedSettlementWitness& witness) {
  std::vector<Digest> result;
  result.reserve(witness.capacity());
  for (const SettlementSlot& slot : witness.slots) result.push_back(slot.commitment);
  return result;
}

}  // namespace

std::string text(const SettlementError& error) {
  switch (error.kind) {
    using enum SettlementError::Kind;
    case EmptySettlement:
      return "EmptySettlement";
    case InvalidRewardPlan:
      return "InvalidRewardPlan";
    case MinerAssetNotDuv:
      return "MinerAssetNotDuv";
    case DuplicateCommitment:
      return fmt::format("DuplicateCommitment {{ index: {} }}", error.index);
    case DummyFeeNonZero:
      return "DummyFeeNonZero";
    case RealFeeZero:
      return "RealFeeZero";
    case WrongFeeTier:
      return "WrongFeeTier";
    case CommitmentMismatch:
      return fmt::format("CommitmentMismatch {{ index: {} }}", error.index);
    case FeeSumOverflow:
      return "FeeSumOverflow";
    case RewardOverflow:
      return "RewardOverflow";
    case MinerUnlockOverflow:
      return "MinerUnlockOverflow";
    case MinerAmountMismatch:
      return fmt::format("MinerAmountMismatch {{ expected: {}, actual: {} }}", error.expected,
                         error.actual);
  }
  return {};
}

std::expected<void, SettlementError> FixedSettlementWitness::check() const {
  using enum SettlementError::Kind;
  const auto refuse = [](SettlementError error) { return std::unexpected(error); };

  if (!plan.validate() || rewards.size() != note_count(plan.mode)) {
    return refuse({InvalidRewardPlan});
  }
  if (slots.empty()) return refuse({EmptySettlement});

  std::uint64_t fees = 0;
  for (std::size_t i = 0; i < slots.size(); ++i) {
    const auto& [commitment, opening] = slots[i];
    for (std::size_t earlier = 0; earlier < i; ++earlier) {
      if (slots[earlier].commitment == commitment) return refuse({DuplicateCommitment, i});
    }
    if (Hasher::fee_commit(opening.fee, opening.blind) != commitment) {
      return refuse({CommitmentMismatch, i});
    }
    const auto sum = checked_add(fees, opening.fee);
    if (!sum) return refuse({FeeSumOverflow});
    fees = *sum;
  }

  for (std::size_t i = 0; i < rewards.size(); ++i) {
    if (rewards[i].asset_id != DUV_ASSET_ID) return refuse({MinerAssetNotDuv});
    const auto expected = checked_add(plan.allocations[i].amount, i == 0 ? fees : 0);
    if (!expected) return refuse({RewardOverflow});
    if (rewards[i].amount != *expected) {
      return refuse({MinerAmountMismatch, 0, *expected, rewards[i].amount});
    }
  }
  return {};
}

Note FixedSettlementWitness::reward_note(std::size_t index) const {
  const RewardNoteWitness& reward = rewards.at(index);
  return {reward.asset_id,
          reward.owner,
          reward.amount,
          plan.allocations.at(index).unlock_height,
          Hasher::reward_rho(plan.block_height, index),
          reward.rseed};
}

std::vector<Digest> FixedSettlementWitness::reward_commitments() const {
  std::vector<Digest> result;
  for (std::size_t i = 0; i < rewards.size(); ++i) {
    result.push_back(Hasher::note_cm(reward_note(i)));
  }
  return result;
}

std::vector<Field> FixedSettlementWitness::public_inputs() const {
  auto statement = settlement_public(fee_commitments(*this), plan, network, transaction_list_digest,
                                     reward_commitments());
  KORVANE_REQUIRE(statement, "canonical reward context: " + statement.error().text);
  return *std::move(statement);
}

}  // namespace korvane::proofs
