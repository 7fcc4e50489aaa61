#pragma once

#include <functional>
#include <string>
#include <vector>

#include "desktop/platform/testing/scripted_dialogs.hpp"
#include "desktop/platform/testing/scripted_panel.hpp"

namespace korvane::application {

// A user who has an owner phrase, or gets one, and types it and other secrets whenever the program
// asks.
class OwnerUser {
 public:
  std::string phrase;  // empty: the user lets the program make one
  std::string password = "seven wet stones sing";
  bool remembers = true;           // whether the user types the right words of the phrase
  std::vector<std::string> asked;  // titles of the dialogs and panels
  std::function<void()> on_panel;

  platform::ScriptedDialogs dialogs{[this](const platform::ScriptedDialogs::Asked& question) {
    asked.push_back(question.title);
    return platform::ScriptedDialogs::Answer(
        question.buttons[0] == "Create phrase" && !phrase.empty() ? std::size_t{1}
                                                                  : std::size_t{0});
  }};
  platform::ScriptedPanel panel{
      [this](const platform::ScriptedPanel::ShownPanel& shown) { return type(shown); }};

 private:
  std::optional<platform::ScriptedPanel::UserAction> type(
      const platform::ScriptedPanel::ShownPanel& shown);
};

}  // namespace korvane::application
