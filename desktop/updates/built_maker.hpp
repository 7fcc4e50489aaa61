#pragma once

#include "desktop/updates/manifest/manifest.hpp"

namespace korvane::updates {

// Whom this build believes. Nothing if it was built for no server, as in development.
std::optional<Maker> built_maker();

}  // namespace korvane::updates
