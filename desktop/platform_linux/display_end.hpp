#pragma once

#include <functional>

namespace korvane::platform_linux {

// Called once when the display has gone, in the midst of whatever wanted to use it. The process
// ends when `ended` returns, with status 1: GDK, the library below GTK, knows no other way.
void on_display_end(std::function<void()> ended);

}  // namespace korvane::platform_linux
