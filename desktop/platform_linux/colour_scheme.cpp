#include "desktop/platform_linux/colour_scheme.hpp"

#include <gtk/gtk.h>

#include <string_view>

namespace korvane::platform_linux {
namespace {

constexpr const char* SCHEMA = "org.gnome.desktop.interface";
constexpr const char* KEY = "color-scheme";

void apply(GSettings* desktop, const char*, void*) noexcept {
  char* const scheme = g_settings_get_string(desktop, KEY);
  g_object_set(gtk_settings_get_default(), "gtk-application-prefer-dark-theme",
               std::string_view(scheme) == "prefer-dark", nullptr);
  g_free(scheme);
}

}  // namespace

void follow_colour_scheme() {
  // Asking for settings that are not installed would end the process.
  GSettingsSchemaSource* const source = g_settings_schema_source_get_default();
  GSettingsSchema* const schema =
      source == nullptr ? nullptr : g_settings_schema_source_lookup(source, SCHEMA, TRUE);
  if (schema == nullptr) return;
  if (g_settings_schema_has_key(schema, KEY)) {
    GSettings* const desktop = g_settings_new(SCHEMA);  // lives as long as the process
    g_signal_connect(desktop, "changed::color-scheme", G_CALLBACK(apply), nullptr);
    apply(desktop, KEY, nullptr);
  }
  g_settings_schema_unref(schema);
}

}  // namespace korvane::platform_linux
