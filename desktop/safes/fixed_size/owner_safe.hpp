#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "desktop/safes/fixed_size/root_chain.hpp"
#include "desktop/safes/standard/task.hpp"
#include "foundation/system/files/descriptor.hpp"

namespace korvane::safes {

// A file that is to be stored. `size` must be all that its content has.
struct NewFile {
  std::string name;
  std::uint64_t size = 0;
  system::Descriptor content;
};

// The owner's view of a safe. Nothing of the indexes is kept in memory: every call reads the disk.
struct OwnerSafe {
  Media* media = nullptr;  // outlives this
  Wrap wrap;
  std::uint8_t slot = 0;

  SafeResult<std::vector<IndexEntry>> entries() const;

  // A crash or damage may have left a list in one copy only, and the next damaged byte would cost
  // all that it names. Gives both views their second copy back.
  SafeResult<> restore_copies() const;

  // Stores files at the top, each in place of one that has its name. `decoy` stores them where the
  // decoy's password finds them. At the first one that is refused it ends: those before it stay.
  // Cancelled, it has stored nothing of what it was about to. When the disk fails at the end, the
  // files may be stored all the same.
  SafeResult<> put_files(bool decoy, std::span<const NewFile> files, const Task& task = {});
};

// Hands over a file's content in parts. Each part was authenticated, the rest not yet.
SafeResult<> read_file(const Media& media, const Slot& slot, KeyView slot_key,
                       const IndexEntry& entry, const std::function<SafeResult<>(ByteView)>& take);

}  // namespace korvane::safes
