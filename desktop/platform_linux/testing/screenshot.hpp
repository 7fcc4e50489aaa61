#pragma once

#include <string>

namespace korvane::platform_linux {

// Writes what the whole screen shows, as a PNG file. On the window's thread; false if it fails.
bool save_screen(const std::string& file);

}  // namespace korvane::platform_linux
