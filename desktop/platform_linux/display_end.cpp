#include "desktop/platform_linux/display_end.hpp"

#include <X11/Xlib.h>
#include <glib.h>
#include <unistd.h>

#include <span>
#include <string_view>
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
  // Under Wayland, GDK logs one message, its only one of this level, and then ends the process
  // itself. So `end` is called when that message is logged.
  const auto write = [](GLogLevelFlags level, const GLogField* fields, gsize count, void* data) {
    for (const GLogField& field : std::span(fields, count)) {
      if (level == G_LOG_LEVEL_MESSAGE && std::string_view(field.key) == "GLIB_DOMAIN" &&
          std::string_view(static_cast<const char*>(field.value)) == "Gdk") {
        end();
      }
    }
    return g_log_writer_default(level, fields, count, data);
  };
  g_log_set_writer_func(write, nullptr, nullptr);
}

}  // namespace korvane::platform_linux
