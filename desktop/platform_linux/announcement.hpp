#pragma once

namespace korvane::platform_linux {

// Has screen readers say it, whichever window is in front. Never a secret: other programs hear it,
// too, and some keep it.
void announce(const char* text);

}  // namespace korvane::platform_linux
