#pragma once

#include <optional>

#include "desktop/platform/dialogs.hpp"

namespace korvane::application {

// The application's data folder for this user, created if missing, and private. It may be a link to
// another disk. If it cannot be used, say because that disk is not connected, the code that needs
// it reports the error. Empty if this user has no folders: the application then works without one
// and stores nothing.
std::optional<platform::Path> data_directory();

}  // namespace korvane::application
