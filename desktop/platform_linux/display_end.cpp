#include "desktop/platform_linux/display_end.hpp"

#include <X11/Xlib.h>
#include <glib.h>
#include <unistd.h>

#include <utility>

namespace korvane::platform_linux {
namespace {

std::function<void()> when_ended;

void end() noexcept {
  if (const auto ended = std::exchange(when_ended, nullptr)) ended();
}

}  // namespace

void on_display_end(std::function<void()> ended) {
  when_ended = std::move(ended);
  XSetIOErrorHandler([](Display*) -> int {
    end();
    _exit(1);
  });
  // Under Wayland GDK says one sentence and ends the process itself.
  g_log_set_handler(
      "Gdk", G_LOG_LEVEL_MESSAGE, [](const char*, GLogLevelFlags, const char*, void*) { end(); },
      nullptr);
}

}  // namespace korvane::platform_linux
