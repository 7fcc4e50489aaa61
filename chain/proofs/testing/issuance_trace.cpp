#include "chain/proofs/testing/issuance_trace.hpp"

#include <algorithm>

#include "chain/proofs/settlement/issuance_columns.hpp"

namespace korvane::proofs {
namespace {

using namespace issuance;

template <std::size_t N>
void put(std::span<Field> row, std::size_t column, const std::array<Field, N>& elements) {
  std::ranges::copy(elements, row.begin() + static_cast<std::ptrdiff_t>(column));
}

void put_registers(std::span<Field> row, const Note& note, std::uint64_t before) {
  put(row, OWNER, note.owner.elements);
  put(row, VALUE, limbs(note.value));
  put(row, UNLOCK, limbs(note.unlock_height));
  put(row, ASSET, note.asset_id.limbs());
  put(row, RHO, note.rho.elements);
  put(row, RSEED, note.rseed.elements);
  put(row, SUM_BEFORE, limbs(before));
  put(row, SUM_AFTER, limbs(before + note.value));
  std::uint64_t carry = 0;
  for (std::size_t k = 0; k < LIMBS - 1; ++k) {
    carry = (row[SUM_BEFORE + k].value() + row[VALUE + k].value() + carry) >> LIMB_BITS;
    row[SUM_CARRY + k] = Field(carry);
  }
}

}  // namespace

stark::Instance issuance_instance(const IssuanceAir& relation, std::span<const Note> notes,
                                  const Id& binding) {
  stark::Matrix trace(relation.height(), relation.width());
  std::vector<Field> commitments;
  std::uint64_t sum = 0;
  std::size_t r = 0;
  for (const Note& note : notes) {
    const auto commitment = Hasher::sponge_trace(TAG_NOTE, note.blocks());
    for (std::size_t stage = 0; stage < STAGES; ++stage, ++r) {
      const auto row = trace.row(r);
      stark::write_permutation(commitment.inputs[stage], row.first(stark::PERMUTATION_COLUMNS));
      put_registers(row, note, sum);
      for (std::size_t lane = 0; lane < RANGE_LANES; ++lane) {
        const auto column = range_column(stage, lane);
        const std::uint32_t checked = column ? row[*column].value() : 0;
        for (std::size_t i = 0; i < LIMB_BITS; ++i) {
          row[CHECKED_BITS + lane * LIMB_BITS + i] = Field(checked >> i & 1);
        }
      }
    }
    sum += note.value;
    commitments.insert(commitments.end(), commitment.digest.elements.begin(),
                       commitment.digest.elements.end());
  }
  for (; r < trace.height(); ++r) {
    stark::write_permutation({}, trace.row(r).first(stark::PERMUTATION_COLUMNS));
  }
  for (r = 0; r < trace.height(); ++r) put(trace.row(r), BINDING, byte_limbs(binding.bytes));

  std::vector<Field> statement;
  const auto append = [&](std::span<const Field> part) {
    statement.insert(statement.end(), part.begin(), part.end());
  };
  append(notes[0].asset_id.limbs());
  append(limbs(sum));
  append(byte_limbs(binding.bytes));
  append(commitments);
  return {std::move(trace), std::move(statement)};
}

}  // namespace korvane::proofs
