#include <algorithm>
#include <array>

#include "chain/proofs/settlement/settlement_air.hpp"
#include "chain/proofs/settlement/settlement_columns.hpp"
#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {
namespace {

using namespace settlement;

template <std::size_t N>
void put(std::span<Field> row, std::size_t column, const std::array<Field, N>& elements) {
  std::ranges::copy(elements, row.begin() + static_cast<std::ptrdiff_t>(column));
}

void put_bits(std::span<Field> row, std::size_t start, std::size_t bits, std::uint64_t value) {
  put(row, start, limbs(value));
  for (std::size_t i = 0; i < NUMBER_BITS; ++i) row[bits + i] = Field(value >> i & 1);
}

void put_carries(std::span<Field> row, std::size_t column, std::uint64_t a, std::uint64_t b) {
  for (std::size_t k = 0; k < LIMBS - 1; ++k) {
    const std::uint64_t below = (std::uint64_t{1} << LIMB_BITS * (k + 1)) - 1;
    row[column + k] = Field((a & below) + (b & below) > below);
  }
}

void put_permutation(std::span<Field> row, stark::HashState input) {
  stark::write_permutation(input, row.first(stark::PERMUTATION_COLUMNS));
  wipe_value(input);
}

void put_note(stark::Matrix& trace, std::size_t first_row, const Note& note) {
  for (std::size_t r = first_row; r < first_row + REWARD_ROWS; ++r) {
    const auto row = trace.row(r);
    put_bits(row, NOTE_AMOUNT, NOTE_BITS, note.value);
    put_bits(row, UNLOCK, UNLOCK_BITS, note.unlock_height);
    put(row, OWNER, note.owner.elements);
    put(row, RSEED, note.rseed.elements);
    put(row, RHO, note.rho.elements);
    put(row, ASSET, note.asset_id.limbs());
  }
}

}  // namespace

stark::Instance SettlementAir::generate_trace(const SettlementWitness& witness) const {
  KORVANE_REQUIRE(witness.capacity() == capacity_, "settlement capacity");
  stark::Matrix trace(height_, MAIN_WIDTH);

  std::uint64_t sum = 0;
  for (std::size_t slot = 0; slot < capacity_; ++slot) {
    const auto row = trace.row(slot);
    const FeeOpening& opening = witness.slots[slot].opening;
    put_permutation(row,
                    Hasher::first_input(TAG_FEE, 1, Hasher::fee_block(opening.fee, opening.blind)));
    put_bits(row, FEE, FEE_BITS, opening.fee);
    put(row, BLIND, opening.blind);
    const auto total = checked_add(sum, opening.fee);
    KORVANE_REQUIRE(total, "fee sum overflow");
    sum = *total;
    put(row, SUM, limbs(sum));
    if (slot + 1 < capacity_) {
      put_carries(row, SUM_CARRY, sum, witness.slots[slot + 1].opening.fee);
    }
  }
  put_carries(trace.row(capacity_ - 1), REWARD_CARRY, sum, witness.plan.allocations[0].amount);

  for (std::size_t i = 0; i < witness.rewards.size(); ++i) {
    const std::size_t first_row = capacity_ + i * REWARD_ROWS;
    const Note note = witness.reward_note(i);
    put_permutation(trace.row(first_row),
                    Hasher::first_input(TAG_REWARD_RHO, 1,
                                        Hasher::reward_rho_block(witness.plan.block_height, i)));
    const auto commitment = Hasher::sponge_trace(TAG_NOTE, note.blocks());
    for (std::size_t k = 0; k < commitment.inputs.size(); ++k) {
      put_permutation(trace.row(first_row + 1 + k), commitment.inputs[k]);
    }
    put_note(trace, first_row, note);
  }
  for (std::size_t r = capacity_ + witness.rewards.size() * REWARD_ROWS; r < height_; ++r) {
    put_permutation(trace.row(r), {});
  }

  for (std::size_t r = 0; r < height_; ++r) {
    put_bits(trace.row(r), IMMEDIATE_AMOUNT, IMMEDIATE_BITS, witness.rewards[0].amount);
  }
  return {std::move(trace), witness.public_inputs()};
}

}  // namespace korvane::proofs
