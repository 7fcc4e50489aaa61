#pragma once

namespace korvane::platform_linux {

// Closes the message dialogs that GTK itself has opened, and returns whether there were none: only
// then may a dialog be destroyed. Call this on the window's thread.
//
// A file chooser shows such messages, say about a folder that does not exist. Each waits for its
// answer in a loop of its own, which ignores the end of the application, and GTK uses the chooser
// again afterwards.
bool close_gtk_messages();

}  // namespace korvane::platform_linux
