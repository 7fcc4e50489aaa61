#pragma once

#include "desktop/platform/dialogs.hpp"

struct _GtkWidget;
struct _GtkWindow;

namespace korvane::platform_linux {

// The dialog of one question, whose response is the number of a button. Whoever has not had a
// second to read it can only cancel: until then it takes no keys but Escape.
_GtkWidget* new_confirmation(_GtkWindow* parent, const platform::Question& question);

}  // namespace korvane::platform_linux
