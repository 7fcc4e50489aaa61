#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "desktop/safes/fixed_size/root_chain.hpp"
#include "foundation/system/files/descriptor.hpp"

namespace korvane::safes {

// The owner's view of a safe. Nothing of the indexes is kept in memory: every call reads the disk.
struct OwnerSafe {
  Media* media = nullptr;  // outlives this
  Wrap wrap;
  std::uint8_t slot = 0;

  SafeResult<std::vector<IndexEntry>> entries() const;

  // Stores a file at the top, in place of one that has this name. `decoy` stores it where the
  // decoy's password finds it. The source must have exactly `size` bytes. After a failure the safe
  // holds what it held before.
  SafeResult<> put_file(bool decoy, std::string_view name, std::uint64_t size,
                        const system::Descriptor& source);
};

// Hands over a file's content in parts. Each part was authenticated, the rest not yet.
SafeResult<> read_file(const Media& media, const Slot& slot, KeyView slot_key,
                       const IndexEntry& entry, const std::function<SafeResult<>(ByteView)>& take);

}  // namespace korvane::safes
