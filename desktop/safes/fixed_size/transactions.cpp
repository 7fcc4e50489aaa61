#include "desktop/safes/fixed_size/transactions.hpp"

#include <algorithm>
#include <vector>

namespace korvane::safes {
namespace {

bool all_whole_and_different(std::span<const WholeUnit> units) {
  std::vector<std::uint32_t> places;
  places.reserve(units.size());
  for (const WholeUnit& unit : units) {
    if (unit.data.size() != UNIT_BYTES) return false;
    places.push_back(unit.unit);
  }
  std::ranges::sort(places);
  return std::ranges::adjacent_find(places) == places.end();
}

}  // namespace

SafeResult<> write_units(Media& media, std::span<const WholeUnit> units) {
  for (const WholeUnit& unit : units) KORVANE_TRY(media.write(unit.unit, 0, unit.data));
  return {};
}

SafeResult<> pages_in_slot(std::span<const WholeUnit> pages, std::uint8_t slot) {
  const auto inside = [&](const WholeUnit& page) { return is_page_of(slot, page.unit); };
  if (pages.empty() || !std::ranges::all_of(pages, inside) || !all_whole_and_different(pages)) {
    return malformed();
  }
  return {};
}

SafeResult<> IndexUpdate::commit(Media& media) const {
  if (slot > 1 || root_position > 1 || root.size() != ROOT_BYTES) return malformed();
  KORVANE_TRY(pages_in_slot(index_pages, slot));
  const auto inside = [&](const WholeUnit& unit) { return is_data_unit(unit.unit, units); };
  if (!std::ranges::all_of(new_units, inside) || !all_whole_and_different(new_units)) {
    return malformed();
  }

  KORVANE_TRY(write_units(media, new_units));
  KORVANE_TRY(write_units(media, index_pages));
  KORVANE_TRY(media.barrier());
  KORVANE_TRY(media.write(slot, root_offset(other(root_position)), root));
  return media.barrier();
}

SafeResult<> DecoyEnrollment::commit(Media& media) const {
  if (owner > 1 || wrap_position > 1 || root_position > 1 || decoy_wrap.size() != WRAP_BYTES ||
      owner_wrap.size() != WRAP_BYTES || decoy_root.size() != ROOT_BYTES ||
      owner_root.size() != ROOT_BYTES) {
    return malformed();
  }
  const std::uint8_t decoy = other(owner);
  if (decoy >= units) return malformed();
  KORVANE_TRY(pages_in_slot(decoy_pages, decoy));
  KORVANE_TRY(pages_in_slot(owner_pages, owner));

  KORVANE_TRY(write_units(media, decoy_pages));
  KORVANE_TRY(media.write(decoy, wrap_offset(0), decoy_wrap));
  KORVANE_TRY(media.write(decoy, root_offset(0), decoy_root));
  KORVANE_TRY(media.barrier());
  KORVANE_TRY(write_units(media, owner_pages));
  KORVANE_TRY(media.write(owner, wrap_offset(other(wrap_position)), owner_wrap));
  KORVANE_TRY(media.barrier());
  KORVANE_TRY(media.write(owner, root_offset(other(root_position)), owner_root));
  return media.barrier();
}

}  // namespace korvane::safes
