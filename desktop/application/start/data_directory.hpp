#pragma once

#include <optional>

#include "desktop/platform/dialogs.hpp"

namespace korvane::application {

// The application's folder among those of this user, made if it is missing, for nobody else. It may
// be a link to another disk. If it cannot be used, as when that one is not connected, whoever needs
// it says what is wrong. Nothing if this user has no folders: the application works without, and
// forgets.
std::optional<platform::Path> data_directory();

}  // namespace korvane::application
