#include "chain/proofs/settlement/settlement_statement.hpp"

#include <algorithm>

namespace korvane::proofs {
namespace {

std::uint64_t number_at(std::span<const Field> statement, std::size_t offset) {
  std::uint64_t number = 0;
  for (std::size_t i = LIMBS; i-- > 0;) {
    number = number << LIMB_BITS | statement[offset + i].value();
  }
  return number;
}

bool all_zero(std::span<const Field> elements) {
  return std::ranges::all_of(elements, &Field::is_zero);
}

// Returns whether the digest at `index` equals an earlier one.
bool repeats(std::span<const Field> digests, std::size_t index) {
  const auto digest = [&](std::size_t i) {
    return digests.subspan(i * Digest::ELEMENTS).first<Digest::ELEMENTS>();
  };
  for (std::size_t earlier = 0; earlier < index; ++earlier) {
    if (std::ranges::equal(digest(earlier), digest(index))) return true;
  }
  return false;
}

}  // namespace

Result<std::vector<Field>> make_settlement_statement(std::span<const Digest> fee_commitments,
                                                     const RewardPlan& plan, const Id& network,
                                                     const Id& transaction_list_digest,
                                                     std::span<const Digest> reward_commitments) {
  KORVANE_TRY(plan.validate());
  if (fee_commitments.empty() || reward_commitments.size() != note_count(plan.mode)) {
    return fail("settlement commitment count mismatch");
  }

  const std::size_t capacity = fee_commitments.size();
  std::vector<Field> statement;
  statement.reserve(settlement_statement_len(capacity));
  const auto append = [&](std::span<const Field> part) {
    statement.insert(statement.end(), part.begin(), part.end());
  };
  for (const Digest& commitment : fee_commitments) append(commitment.elements);
  append(limbs(plan.block_height));
  statement.emplace_back(static_cast<std::uint64_t>(plan.mode));
  statement.emplace_back(note_count(plan.mode));
  append(byte_limbs(network.bytes));
  append(byte_limbs(transaction_list_digest.bytes));
  for (const RewardAllocation& allocation : plan.allocations) {
    append(limbs(allocation.amount));
    append(limbs(allocation.unlock_height));
  }
  statement.resize(reward_commitments_offset(capacity));
  for (const Digest& commitment : reward_commitments) append(commitment.elements);
  statement.resize(settlement_statement_len(capacity));

  KORVANE_TRY(check_settlement_statement(capacity, statement));
  return statement;
}

Result<> check_settlement_statement(std::size_t capacity, std::span<const Field> statement) {
  if (capacity == 0 || statement.size() != settlement_statement_len(capacity)) {
    return fail("invalid settlement public-input length");
  }
  const std::size_t context = context_offset(capacity);
  const std::size_t allocations = reward_allocations_offset(capacity);
  const auto commitments = statement.subspan(reward_commitments_offset(capacity));

  for (const Field limb : statement.first(reward_commitments_offset(capacity)).subspan(context)) {
    if (limb.value() >> LIMB_BITS != 0) {
      return fail("noncanonical settlement numeric or context limb");
    }
  }

  const std::uint32_t mode = statement[reward_mode_offset(capacity)].value();
  if (mode > 1) return fail("invalid reward mode");
  const std::size_t count = note_count(static_cast<RewardMode>(mode));
  if (statement[reward_mode_offset(capacity) + 1].value() != count) {
    return fail("reward count differs from mode");
  }

  const std::uint64_t block_height = number_at(statement, context);
  for (std::size_t i = 0; i < MOST_REWARD_NOTES; ++i) {
    const std::size_t allocation = allocations + i * 2 * LIMBS;
    const auto commitment = commitments.subspan(i * Digest::ELEMENTS, Digest::ELEMENTS);
    if (i < count) {
      if (number_at(statement, allocation + LIMBS) < block_height) {
        return fail("reward unlock precedes block");
      }
      if (all_zero(commitment)) return fail("zero active reward commitment");
      if (repeats(commitments, i)) return fail("duplicate reward commitment");
    } else if (!all_zero(statement.subspan(allocation, 2 * LIMBS)) || !all_zero(commitment)) {
      return fail("noncanonical inactive reward slot");
    }
  }

  for (std::size_t i = 1; i < capacity; ++i) {
    if (repeats(statement, i)) return fail("duplicate settlement commitment");
  }
  return {};
}

}  // namespace korvane::proofs
