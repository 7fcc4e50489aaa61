#include "desktop/platform_linux/testing/screenshot.hpp"

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include <memory>
#include <utility>

namespace korvane::platform_linux {
namespace {

GtkWindow* the_window() {
  return gtk_application_get_active_window(GTK_APPLICATION(g_application_get_default()));
}

struct Picture {
  std::string file;
  std::move_only_function<void(bool)> done;
};

void write_picture(GObject* view, GAsyncResult* result, void* picture) noexcept {
  const std::unique_ptr<Picture> wanted(static_cast<Picture*>(picture));
  cairo_surface_t* const shown =
      webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
  const bool written = shown != nullptr && cairo_surface_write_to_png(
                                               shown, wanted->file.c_str()) == CAIRO_STATUS_SUCCESS;
  if (shown != nullptr) cairo_surface_destroy(shown);
  wanted->done(written);
}

}  // namespace

bool save_screen(const std::string& file) {
  GdkWindow* const screen = gdk_get_default_root_window();
  GdkPixbuf* const picture = gdk_pixbuf_get_from_window(screen, 0, 0, gdk_window_get_width(screen),
                                                        gdk_window_get_height(screen));
  if (picture == nullptr) return false;
  const bool saved = gdk_pixbuf_save(picture, file.c_str(), "png", nullptr, nullptr) != FALSE;
  g_object_unref(picture);
  return saved;
}

void save_page(std::string file, std::move_only_function<void(bool)> done) {
  auto picture = std::make_unique<Picture>(std::move(file), std::move(done));
  GtkWidget* const view = gtk_bin_get_child(GTK_BIN(the_window()));
  webkit_web_view_get_snapshot(WEBKIT_WEB_VIEW(view), WEBKIT_SNAPSHOT_REGION_VISIBLE,
                               WEBKIT_SNAPSHOT_OPTIONS_NONE, nullptr, write_picture,
                               picture.release());
}

void resize_window(platform::Size size) {
  gtk_window_resize(the_window(), size.width, size.height);
}

}  // namespace korvane::platform_linux
