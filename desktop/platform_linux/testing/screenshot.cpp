#include "desktop/platform_linux/testing/screenshot.hpp"

#include <gtk/gtk.h>

namespace korvane::platform_linux {

bool save_screen(const std::string& file) {
  GdkWindow* const screen = gdk_get_default_root_window();
  GdkPixbuf* const picture = gdk_pixbuf_get_from_window(screen, 0, 0, gdk_window_get_width(screen),
                                                        gdk_window_get_height(screen));
  if (picture == nullptr) return false;
  const bool saved = gdk_pixbuf_save(picture, file.c_str(), "png", nullptr, nullptr) != FALSE;
  g_object_unref(picture);
  return saved;
}

}  // namespace korvane::platform_linux
