#include "desktop/platform_linux/protected_text.hpp"

#include <gtk/gtk.h>

namespace korvane::platform_linux {
namespace {

void refuse_copy(GtkTextView* view, void*) noexcept {
  g_signal_stop_emission_by_name(view, "copy-clipboard");
}
void refuse_cut(GtkTextView* view, void*) noexcept {
  g_signal_stop_emission_by_name(view, "cut-clipboard");
}
void refuse_drag(GtkWidget* view, GdkDragContext*, GtkSelectionData*, unsigned, unsigned,
                 void*) noexcept {
  g_signal_stop_emission_by_name(view, "drag-data-get");
}

GtkClipboard* selection_of(GtkWidget* view) {
  return gtk_widget_get_clipboard(view, GDK_SELECTION_PRIMARY);
}
void leave_selection(GtkWidget* view, void*) noexcept {
  gtk_text_buffer_remove_selection_clipboard(gtk_text_view_get_buffer(GTK_TEXT_VIEW(view)),
                                             selection_of(view));
}
// Empties the text and returns it to the selection: GTK removes it from there when the view is
// destroyed, and complains if it is missing.
void empty_and_return(GtkWidget* view, void*) noexcept {
  GtkTextBuffer* const buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(view));
  gtk_text_buffer_set_text(buffer, "", 0);
  gtk_text_buffer_add_selection_clipboard(buffer, selection_of(view));
}

void paste(GtkTextView* view) noexcept { g_signal_emit_by_name(view, "paste-clipboard"); }
void offer_only_paste(GtkTextView* view, GtkWidget* menu, void*) noexcept {
  const auto remove = +[](GtkWidget* item, void*) { gtk_widget_destroy(item); };
  gtk_container_foreach(GTK_CONTAINER(menu), remove, nullptr);
  GtkWidget* const item = gtk_menu_item_new_with_label("Paste");
  g_signal_connect_swapped(item, "activate", G_CALLBACK(paste), view);
  gtk_container_add(GTK_CONTAINER(menu), item);
  gtk_widget_show(item);
}

}  // namespace

GtkWidget* new_protected_text() {
  GtkWidget* const widget = gtk_text_view_new();
  GtkTextView* const view = GTK_TEXT_VIEW(widget);
  gtk_text_view_set_wrap_mode(view, GTK_WRAP_WORD_CHAR);
  gtk_text_view_set_input_purpose(view, GTK_INPUT_PURPOSE_PASSWORD);
  gtk_text_view_set_input_hints(view, GTK_INPUT_HINT_NO_SPELLCHECK);
  gtk_text_view_set_left_margin(view, 7);
  gtk_text_view_set_right_margin(view, 7);
  gtk_text_view_set_top_margin(view, 5);
  gtk_text_view_set_bottom_margin(view, 5);
  g_signal_connect(widget, "copy-clipboard", G_CALLBACK(refuse_copy), nullptr);
  g_signal_connect(widget, "cut-clipboard", G_CALLBACK(refuse_cut), nullptr);
  g_signal_connect(widget, "drag-data-get", G_CALLBACK(refuse_drag), nullptr);
  g_signal_connect_after(widget, "realize", G_CALLBACK(leave_selection), nullptr);
  g_signal_connect(widget, "unrealize", G_CALLBACK(empty_and_return), nullptr);
  g_signal_connect(widget, "populate-popup", G_CALLBACK(offer_only_paste), nullptr);
  return widget;
}

}  // namespace korvane::platform_linux
