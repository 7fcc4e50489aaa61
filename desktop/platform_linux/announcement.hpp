#pragma once

struct _GtkWidget;

namespace korvane::platform_linux {

// Has screen readers say it. Never a secret: other programs hear it, too, and some keep it.
void announce(_GtkWidget* window, const char* text);

}  // namespace korvane::platform_linux
