#pragma once

#include <optional>

#include "desktop/platform/dialogs.hpp"

namespace korvane::application {

// The application's folder among those of this user, made if it is missing, for nobody else.
// Nothing if there is none: the application works without, and forgets.
std::optional<platform::Path> data_directory();

}  // namespace korvane::application
