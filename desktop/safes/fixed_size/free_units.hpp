#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "desktop/safes/fixed_size/records.hpp"

namespace korvane::safes {

// The data units of a slot's two indexes. No commit may write over them.
struct UsedUnits {
  std::vector<std::uint32_t> current;
  std::vector<std::uint32_t> previous;
};

// Units for new data that neither slot uses, in ascending order. They are chosen at random: if the
// free ones were taken in order, the gaps in one slot would show how much the other one holds.
// `limit` if fewer are free, invalid_format if the slots share a unit.
SafeResult<std::vector<std::uint32_t>> choose_free_units(
    std::uint32_t units, const UsedUnits& written, const UsedUnits* other_slot,
    std::uint32_t needed, const RandomSource& random = system::fill_random);

}  // namespace korvane::safes
