#include "desktop/application/testing/owner_user.hpp"

#include <iterator>
#include <sstream>

namespace korvane::application {

std::optional<platform::ScriptedPanel::UserAction> OwnerUser::type(
    const platform::ScriptedPanel::ShownPanel& shown) {
  const platform::PanelContent& content = shown.content;
  if (!shown.refused) asked.push_back(content.title);
  if (on_panel) on_panel();
  if (content.numbered) {
    phrase = std::string(content.words.text());
    return platform::ScriptedPanel::UserAction{};
  }
  if (content.title == "Controlled vault owner identity") {
    if (shown.refused) return std::nullopt;
    return platform::ScriptedPanel::UserAction{{phrase}};
  }
  if (content.fields[0].starts_with("Word ")) {
    std::istringstream text(phrase);
    const std::vector<std::string> words(std::istream_iterator<std::string>(text), {});
    platform::ScriptedPanel::UserAction action;
    for (const std::string& field : content.fields) {
      action.texts.push_back(remembers ? words.at(std::stoul(field.substr(5)) - 1) : "wrong");
    }
    return action;
  }
  return platform::ScriptedPanel::UserAction{{password, password}};
}

}  // namespace korvane::application
