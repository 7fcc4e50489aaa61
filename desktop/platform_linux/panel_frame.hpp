#pragma once

#include <string>

struct _GtkWidget;
struct _GtkWindow;

namespace korvane::platform_linux {

// The dialog in which the application asks: its mark and a title on top, then what is added, and
// buttons at the lower right. What is higher than the screen scrolls above the buttons, also by
// Page Up and Page Down. The dialog is a GtkDialog and belongs to whoever shows it.
class PanelFrame {
 public:
  PanelFrame(_GtkWindow* parent, const std::string& title);

  _GtkWidget* dialog() const { return dialog_; }
  // Below all that is there already.
  void add(_GtkWidget* widget, int space_above) const;
  // To the right of those that are there already.
  _GtkWidget* add_button(const std::string& text, int response) const;
  // Once everything is in it. `first` has the keyboard.
  void show(_GtkWidget* first) const;
  // What takes so many pixels beside text of the usual size, at the size that this desktop has.
  int scaled(int pixels) const;

 private:
  _GtkWidget* const dialog_;
  _GtkWidget* const body_;  // all but the mark and the buttons
};

// `style` is a class of panel_style.hpp.
void set_style(_GtkWidget* widget, const char* style, bool on = true);
// Takes the width that there is, and as many lines as it needs then.
_GtkWidget* new_text(const char* text, const char* style = nullptr);
_GtkWidget* new_grid(int row_space, int column_space);

}  // namespace korvane::platform_linux
