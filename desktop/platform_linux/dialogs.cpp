#include "desktop/platform_linux/dialogs.hpp"

#include <gtk/gtk.h>

#include <algorithm>
#include <future>
#include <utility>

namespace korvane::platform_linux {

using platform::FileQuestion;
using platform::Path;
using platform::Question;

// Its functions run on the window's thread and use what belongs to the caller. He waits until
// `answered` has a value or is destroyed; nothing calls them afterwards.
struct Dialogs::Shown {
  std::function<GtkWidget*(GtkWindow* parent)> make;
  std::function<void(GtkWidget* dialog, int response)> read;  // unless it is cancelled
  std::function<bool()> obsolete = {};
  std::promise<void> answered = {};

  Dialogs* owner = nullptr;
  GtkWidget* dialog = nullptr;
  unsigned timer = 0;
};

struct Dialogs::Kind {
  GtkFileChooserAction action;
  const char* button;
  bool many = false;
};

Dialogs::Dialogs(MainLoop& loop) : loop_(loop) {}
Dialogs::~Dialogs() = default;

void Dialogs::allow(bool allowed) {
  if (!loop_.here()) {
    loop_.run([this, allowed] { allow(allowed); });
    return;
  }
  allowed_ = allowed;
  while (!allowed && !shown_.empty()) answer(shown_.back().get(), GTK_RESPONSE_CANCEL);
}

void Dialogs::ask(std::unique_ptr<Shown> asked) {
  std::future<void> answered = asked->answered.get_future();
  loop_.run([this, asked = std::move(asked)]() mutable {
    if (!allowed_ || (asked->obsolete && asked->obsolete())) return;
    Shown* const shown = shown_.emplace_back(std::move(asked)).get();
    shown->owner = this;
    shown->dialog = shown->make(
        gtk_application_get_active_window(GTK_APPLICATION(g_application_get_default())));
    const auto respond = +[](GtkDialog*, int response, void* data) {
      auto* const dialog = static_cast<Shown*>(data);
      dialog->owner->answer(dialog, response);
    };
    g_signal_connect(shown->dialog, "response", G_CALLBACK(respond), shown);
    if (shown->obsolete) {
      const auto look = +[](void* data) -> int {
        auto* const dialog = static_cast<Shown*>(data);
        if (!dialog->obsolete()) return G_SOURCE_CONTINUE;
        dialog->owner->answer(dialog, GTK_RESPONSE_CANCEL);
        return G_SOURCE_CONTINUE;  // it has been removed
      };
      shown->timer = g_timeout_add(200, look, shown);
    }
    gtk_window_present(GTK_WINDOW(shown->dialog));
  });
  const auto is_answered = [&answered] {
    return answered.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  };
  if (loop_.here()) {
    while (!is_answered() && loop_.iterate()) {
    }
    if (!is_answered()) allow(false);
  }
  answered.wait();
}

void Dialogs::answer(Shown* dialog, int response) {
  const auto found = std::ranges::find(shown_, dialog, &std::unique_ptr<Shown>::get);
  if (found == shown_.end()) return;
  const std::unique_ptr<Shown> taken = std::move(*found);
  shown_.erase(found);
  if (taken->timer != 0) g_source_remove(taken->timer);
  g_signal_handlers_disconnect_by_data(taken->dialog, taken.get());
  if (response >= 0 || response == GTK_RESPONSE_ACCEPT) {
    if (!taken->obsolete || !taken->obsolete()) taken->read(taken->dialog, response);
  }
  // Not at once: if the display has gone, the loop runs no more and nothing may touch it.
  g_idle_add_once([](void* widget) { gtk_widget_destroy(GTK_WIDGET(widget)); }, taken->dialog);
  taken->answered.set_value();
}

// --- files ---------------------------------------------------------------------------------------

std::vector<Path> Dialogs::choose(const FileQuestion& question, const Kind& kind) {
  std::vector<Path> chosen;
  const auto make = [&](GtkWindow* parent) {
    GtkWidget* const dialog =
        gtk_file_chooser_dialog_new(question.title.c_str(), parent, kind.action, "_Cancel",
                                    GTK_RESPONSE_CANCEL, kind.button, GTK_RESPONSE_ACCEPT, nullptr);
    gtk_window_set_modal(GTK_WINDOW(dialog), TRUE);
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
    GtkFileChooser* const chooser = GTK_FILE_CHOOSER(dialog);
    gtk_file_chooser_set_local_only(chooser, TRUE);
    gtk_file_chooser_set_select_multiple(chooser, kind.many);
    if (kind.action == GTK_FILE_CHOOSER_ACTION_SAVE) {
      gtk_file_chooser_set_current_name(chooser, question.name.c_str());
    }
    if (question.filter) {
      GtkFileFilter* const filter = gtk_file_filter_new();
      gtk_file_filter_set_name(filter, question.filter->name.c_str());
      gtk_file_filter_add_pattern(filter, ("*." + question.filter->extension).c_str());
      gtk_file_chooser_add_filter(chooser, filter);
    }
    return dialog;
  };
  const auto read = [&](GtkWidget* dialog, int) {
    GSList* const names = gtk_file_chooser_get_filenames(GTK_FILE_CHOOSER(dialog));
    for (const GSList* name = names; name != nullptr; name = name->next) {
      chosen.emplace_back(static_cast<const char*>(name->data));
    }
    g_slist_free_full(names, g_free);
  };
  ask(std::make_unique<Shown>(make, read));
  return chosen;
}

std::optional<Path> Dialogs::choose_file(const FileQuestion& question) {
  const auto chosen = choose(question, {GTK_FILE_CHOOSER_ACTION_OPEN, "_Open"});
  return chosen.empty() ? std::nullopt : std::optional(chosen[0]);
}

std::optional<Path> Dialogs::choose_folder(const FileQuestion& question) {
  const auto chosen = choose(question, {GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, "_Select"});
  return chosen.empty() ? std::nullopt : std::optional(chosen[0]);
}

std::optional<Path> Dialogs::choose_target(const FileQuestion& question) {
  const auto chosen = choose(question, {GTK_FILE_CHOOSER_ACTION_SAVE, "_Save"});
  return chosen.empty() ? std::nullopt : std::optional(chosen[0]);
}

std::vector<Path> Dialogs::choose_files(const FileQuestion& question) {
  return choose(question, {GTK_FILE_CHOOSER_ACTION_OPEN, "_Open", true});
}

// --- confirmations -------------------------------------------------------------------------------

std::optional<std::size_t> Dialogs::confirm(const Question& question,
                                            const std::function<bool()>& obsolete) {
  std::optional<std::size_t> pressed;
  const auto make = [&](GtkWindow* parent) {
    GtkWidget* const dialog =
        gtk_message_dialog_new(parent, GTK_DIALOG_MODAL, GTK_MESSAGE_QUESTION, GTK_BUTTONS_NONE,
                               "%s", question.title.c_str());
    gtk_window_set_title(GTK_WINDOW(dialog), question.title.c_str());
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s",
                                             question.text.c_str());
    // The first one is the answer that is asked for. It stands at the end, as everywhere here.
    for (std::size_t i = question.buttons.size(); i-- > 0;) {
      gtk_dialog_add_button(GTK_DIALOG(dialog), question.buttons[i].c_str(), static_cast<int>(i));
    }
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), 0);
    return dialog;
  };
  const auto read = [&](GtkWidget*, int response) { pressed = static_cast<std::size_t>(response); };
  ask(std::make_unique<Shown>(make, read, obsolete));
  return pressed;
}

}  // namespace korvane::platform_linux
