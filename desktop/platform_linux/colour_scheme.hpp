#pragma once

namespace korvane::platform_linux {

// From now on windows and pages are dark while the user's desktop is. GTK 3 does not see to it.
void follow_colour_scheme();

}  // namespace korvane::platform_linux
