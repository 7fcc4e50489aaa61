#include "chain/proofs/transaction/slot_air.hpp"

#include <algorithm>
#include <bit>

#include "chain/proofs/transaction/slot_columns.hpp"
#include "chain/proofs/transaction/slot_constraints.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::proofs {

SlotAir::SlotAir(std::size_t min_height)
    : height_(std::max(std::bit_ceil(schedule_.rows.size()), min_height)) {
  KORVANE_REQUIRE(std::has_single_bit(min_height), "assertion failed: height.is_power_of_two()");
  KORVANE_REQUIRE(schedule_.checked.size() + LIMBS <= height_,
                  "snapshot range schedule exceeds trace height");
}

std::size_t SlotAir::width() const { return slot::WIDTH; }

stark::Matrix SlotAir::preprocessed_trace() const {
  constexpr Field one{1};
  stark::Matrix trace(height_, preprocessed_width());
  for (std::size_t r = 0; r < schedule_.rows.size(); ++r) {
    const RowSpec& spec = schedule_.rows[r];
    const auto row = trace.row(r);
    switch (spec.kind) {
      case RowSpec::Kind::first:
        row[SlotSchedule::PRE_TAG] = Field(spec.tag);
        row[SlotSchedule::PRE_BLOCK_COUNT] = Field(spec.block_count);
        row[SlotSchedule::PRE_FIRST] = one;
        row[SlotSchedule::PRE_BLOCKS + spec.block] = one;
        break;
      case RowSpec::Kind::later:
        row[SlotSchedule::PRE_LATER] = one;
        row[SlotSchedule::PRE_BLOCKS + spec.block] = one;
        break;
      case RowSpec::Kind::merkle:
        row[SlotSchedule::PRE_MERKLE] = one;
        if (spec.level == TREE_DEPTH - 1) row[SlotSchedule::PRE_ROOT + spec.input] = one;
        break;
    }
    if (spec.digest) row[schedule_.pre_digests() + *spec.digest] = one;
  }
  for (std::size_t k = 0; k < schedule_.checked.size() + LIMBS; ++k) {
    trace.row(k)[schedule_.pre_checked() + k] = one;
  }
  return trace;
}

void SlotAir::eval(stark::AnyBuilder builder) const {
  std::visit([this](auto* any) { SlotConstraints(schedule_, *any).assert_all(); }, builder);
}

}  // namespace korvane::proofs
