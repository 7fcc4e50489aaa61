#pragma once

#include <atomic>

#include "desktop/safes/session/safe_adapter.hpp"
#include "foundation/concurrency/threads/guarded.hpp"

namespace korvane::safes {

// The adapter as all commands of the application share it. A command holds the lock for its whole
// length, its dialogs included, so that safes see one command after the other.
class Bridge {
 public:
  // `installing` tells whether an update ends the application soon. Outlives the bridge.
  explicit Bridge(bool standard_only, const std::atomic<bool>* installing = nullptr)
      : adapter_(standard_only), installing_(installing) {}

  // Refused for good once a command broke down while it held the lock.
  CommandResult<Guarded<SafeAdapter>::Lock> lock();
  // Whether somebody works on a safe: more than a moment.
  bool is_at_work();
  bool ends_soon() const { return installing_ != nullptr && *installing_; }
  // Closes the safe that is open, also after a command broke down. Waits for the one that runs.
  void lock_safe() { adapter_.lock_always()->lock_any(); }
  // At start-up. Does nothing where `lock` would be refused.
  void set_labels_directory(const Path& directory);

 private:
  Guarded<SafeAdapter> adapter_;
  const std::atomic<bool>* const installing_;
};

}  // namespace korvane::safes
