#include "desktop/platform_linux/panel_frame.hpp"

#include <gtk/gtk.h>

#include "desktop/platform_linux/panel_style.hpp"

namespace korvane::platform_linux {
namespace {

constexpr int WIDTH = 360;
constexpr int MARGIN = 16;

}  // namespace

PanelFrame::PanelFrame(GtkWindow* parent, const std::string& title) : dialog_(gtk_dialog_new()) {
  GtkWindow* const window = GTK_WINDOW(dialog_);
  gtk_window_set_transient_for(window, parent);
  gtk_window_set_modal(window, TRUE);
  gtk_window_set_resizable(window, FALSE);
  gtk_window_set_title(window, title.c_str());
  gtk_window_set_position(window,
                          parent == nullptr ? GTK_WIN_POS_CENTER : GTK_WIN_POS_CENTER_ON_PARENT);
  style_panel(window);
  GtkWidget* const body = gtk_dialog_get_content_area(GTK_DIALOG(dialog_));
  gtk_container_set_border_width(GTK_CONTAINER(body), 0);
  gtk_widget_set_size_request(body, scaled(WIDTH), -1);
  add(new_text(title.c_str(), "title"), 2);
}

void PanelFrame::add(GtkWidget* widget, int space_above) const {
  gtk_widget_set_margin_top(widget, space_above);
  gtk_widget_set_margin_start(widget, MARGIN);
  gtk_widget_set_margin_end(widget, MARGIN);
  gtk_container_add(GTK_CONTAINER(gtk_dialog_get_content_area(GTK_DIALOG(dialog_))), widget);
}

GtkWidget* PanelFrame::add_button(const std::string& text, int response) const {
  GtkWidget* const button = gtk_dialog_add_button(GTK_DIALOG(dialog_), text.c_str(), response);
  gtk_widget_set_margin_start(button, 4);  // beside the four of every dialog
  GtkWidget* const box = gtk_widget_get_parent(button);
  gtk_button_box_set_child_non_homogeneous(GTK_BUTTON_BOX(box), button, TRUE);
  gtk_container_set_border_width(GTK_CONTAINER(box), 0);
  gtk_widget_set_margin_top(box, MARGIN);
  gtk_widget_set_margin_bottom(box, MARGIN);
  gtk_widget_set_margin_start(box, MARGIN - 4);
  gtk_widget_set_margin_end(box, MARGIN);
  return button;
}

int PanelFrame::scaled(int pixels) const {
  constexpr double USUAL = 13;
  GtkStyleContext* const context = gtk_widget_get_style_context(dialog_);
  double size = USUAL;
  gtk_style_context_get(context, gtk_style_context_get_state(context), "font-size", &size, nullptr);
  return static_cast<int>(pixels * size / USUAL + 0.5);
}

void set_style(GtkWidget* widget, const char* style, bool on) {
  GtkStyleContext* const context = gtk_widget_get_style_context(widget);
  if (on) {
    gtk_style_context_add_class(context, style);
  } else {
    gtk_style_context_remove_class(context, style);
  }
}

GtkWidget* new_text(const char* text, const char* style) {
  GtkWidget* const label = gtk_label_new(text);
  gtk_label_set_xalign(GTK_LABEL(label), 0);
  gtk_label_set_line_wrap(GTK_LABEL(label), TRUE);
  gtk_label_set_max_width_chars(GTK_LABEL(label), 1);
  gtk_widget_set_hexpand(label, TRUE);
  if (style != nullptr) set_style(label, style);
  return label;
}

GtkWidget* new_grid(int row_space, int column_space) {
  GtkWidget* const grid = gtk_grid_new();
  gtk_grid_set_row_spacing(GTK_GRID(grid), static_cast<unsigned>(row_space));
  gtk_grid_set_column_spacing(GTK_GRID(grid), static_cast<unsigned>(column_space));
  return grid;
}

}  // namespace korvane::platform_linux
