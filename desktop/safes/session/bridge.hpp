#pragma once

#include "desktop/safes/session/safe_adapter.hpp"
#include "foundation/concurrency/threads/guarded.hpp"

namespace korvane::safes {

// The adapter as all commands of the application share it. A command holds the lock for its whole
// length, its dialogs included, so that safes see one command after the other.
class Bridge {
 public:
  explicit Bridge(bool standard_only) : adapter_(standard_only) {}

  // Refused for good once a command broke down while it held the lock.
  CommandResult<Guarded<SafeAdapter>::Lock> lock();
  // Closes the safe that is open, also after a command broke down. Waits for the one that runs.
  void lock_safe() { adapter_.lock_always()->lock_any(); }
  // At start-up. Does nothing where `lock` would be refused.
  void set_labels_directory(const Path& directory);

 private:
  Guarded<SafeAdapter> adapter_;
};

}  // namespace korvane::safes
