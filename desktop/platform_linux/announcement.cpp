#include "desktop/platform_linux/announcement.hpp"

#include <gtk/gtk.h>

namespace korvane::platform_linux {
namespace {

constexpr const char* KEY = "announcement";

// Nobody sees it: it stands in the window only for screen readers.
AtkObject* notification_in(GtkWidget* window) {
  auto* label = static_cast<GtkWidget*>(g_object_get_data(G_OBJECT(window), KEY));
  if (label == nullptr) {
    label = gtk_label_new("");
    g_object_set_data_full(G_OBJECT(window), KEY, g_object_ref_sink(label), g_object_unref);
    AtkObject* const notification = gtk_widget_get_accessible(label);
    atk_object_set_role(notification, ATK_ROLE_NOTIFICATION);
    atk_object_set_parent(notification, gtk_widget_get_accessible(window));
  }
  return gtk_widget_get_accessible(label);
}

}  // namespace

void announce(GtkWidget* window, const char* text) {
  AtkObject* const notification = notification_in(window);
  atk_object_set_name(notification, text);
  atk_object_notify_state_change(notification, ATK_STATE_SHOWING, TRUE);
}

}  // namespace korvane::platform_linux
