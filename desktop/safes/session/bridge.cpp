#include "desktop/safes/session/bridge.hpp"

namespace korvane::safes {

CommandResult<Guarded<SafeAdapter>::Lock> Bridge::lock() {
  auto held = adapter_.lock("Restart the application to continue.");
  if (!held) return std::unexpected(CommandError{"STATE_UNAVAILABLE", held.error().text});
  return *std::move(held);
}

bool Bridge::is_at_work() {
  const auto moment = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  const auto held = adapter_.lock_until(moment, "");
  return held && !held->has_value();
}

void Bridge::set_labels_directory(const Path& directory) {
  if (const auto held = lock()) (*held)->set_labels_directory(directory);
}

}  // namespace korvane::safes
