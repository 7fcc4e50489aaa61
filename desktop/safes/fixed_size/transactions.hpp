#pragma once

#include <cstdint>
#include <span>

#include "desktop/safes/fixed_size/media.hpp"

namespace korvane::safes {

// A sealed record that fills a unit, and where it goes.
struct WholeUnit {
  ByteView data;
  std::uint32_t unit = 0;
};

SafeResult<> write_units(Media& media, std::span<const WholeUnit> units);

// Fails with `invalid_format` unless these are one or more pages of the slot, each whole and none
// twice.
SafeResult<> pages_in_slot(std::span<const WholeUnit> pages, std::uint8_t slot);

// Puts a new index of one slot, the owner's or the decoy's, in force. What the slot's current root
// names stays untouched, so a crash leaves the slot as it was before the change or as it is after
// it.
struct IndexUpdate {
  std::span<const WholeUnit> new_units;
  std::span<const WholeUnit> index_pages;
  ByteView root;
  std::uint32_t units = 0;
  std::uint8_t slot = 0;
  std::uint8_t root_position = 0;  // which of the two root records is current

  SafeResult<> commit(Media& media) const;
};

// Writes the decoy's slot and then hands its keys to the owner. The decoy is complete on the disk
// before anything of the owner's slot changes, and the owner's new wrap before the root that puts
// it in force.
struct DecoyEnrollment {
  std::span<const WholeUnit> decoy_pages;
  ByteView decoy_wrap;
  ByteView decoy_root;
  std::span<const WholeUnit> owner_pages;
  ByteView owner_wrap;
  ByteView owner_root;
  std::uint32_t units = 0;
  std::uint8_t owner = 0;          // the owner's slot
  std::uint8_t wrap_position = 0;  // which copies of the owner's wrap and root are current
  std::uint8_t root_position = 0;

  SafeResult<> commit(Media& media) const;
};

}  // namespace korvane::safes
