#pragma once

struct _GtkWidget;

namespace korvane::platform_linux {

// A text view into which many words can be typed and pasted, and out of which nothing can be taken:
// neither copied nor dragged nor, as under X11 every program could, read while it is selected.
_GtkWidget* new_protected_text();

}  // namespace korvane::platform_linux
