#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "desktop/platform_linux/main_loop.hpp"

struct _GtkWidget;
struct _GtkWindow;

namespace korvane::platform_linux {

// One dialog. The functions run on the window's thread and may use what belongs to the caller: he
// waits, and nothing calls them once he goes on.
struct Question {
  std::function<_GtkWidget*(_GtkWindow* parent)> make;  // a GtkDialog
  // Takes the answer from the dialog. Not called when it was cancelled, which is what any other
  // response than GTK_RESPONSE_ACCEPT or a number from 0 on means.
  std::function<void(_GtkWidget* dialog, int response)> read;
  // Asked several times a second, and once more before `read`: true cancels.
  std::function<bool()> obsolete = {};
  // Called last, however it has ended. Events reach the dialog for a moment longer.
  std::function<void()> closed = {};
  // Opens when all others of this kind that came before it are gone.
  bool in_turn = false;
};

// All dialogs that are open, of every kind. None of them runs a loop of its own, so they may come
// and go in any order.
class Questions {
 public:
  explicit Questions(MainLoop& loop);
  ~Questions();

  // From any thread. Returns when the dialog has been answered or cancelled.
  void ask(Question question);
  // While they are not allowed, open dialogs are cancelled and further ones do not open.
  void allow(bool allowed);

 private:
  struct Open;
  void open(std::unique_ptr<Open> asked);
  void answer(Open* dialog, int response);

  MainLoop& loop_;
  // On the window's thread.
  bool allowed_ = true;
  std::vector<std::unique_ptr<Open>> open_;
  std::deque<std::unique_ptr<Open>> waiting_;
};

}  // namespace korvane::platform_linux
