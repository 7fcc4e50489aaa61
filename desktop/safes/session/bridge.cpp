#include "desktop/safes/session/bridge.hpp"

namespace korvane::safes {

CommandResult<Guarded<SafeAdapter>::Lock> Bridge::lock() {
  auto held = adapter_.lock("Restart the application to continue.");
  if (!held) return std::unexpected(CommandError{"STATE_UNAVAILABLE", held.error().text});
  return *std::move(held);
}

void Bridge::set_labels_directory(const Path& directory) {
  if (const auto held = lock()) (*held)->set_labels_directory(directory);
}

}  // namespace korvane::safes
