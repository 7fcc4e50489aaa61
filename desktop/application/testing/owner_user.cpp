#include "desktop/application/testing/owner_user.hpp"

#include <iterator>
#include <sstream>

namespace korvane::application {

std::optional<platform::ScriptedPanel::Deed> OwnerUser::type(
    const platform::ScriptedPanel::Sight& sight) {
  const platform::PanelContent& content = sight.content;
  if (!sight.refused) asked.push_back(content.title);
  if (on_panel) on_panel();
  if (content.numbered) {
    phrase = std::string(content.words.text());
    return platform::ScriptedPanel::Deed{};
  }
  if (content.title == "Controlled vault owner identity") {
    if (sight.refused) return std::nullopt;
    return platform::ScriptedPanel::Deed{{phrase}};
  }
  if (content.fields[0].starts_with("Word ")) {
    std::istringstream text(phrase);
    const std::vector<std::string> words(std::istream_iterator<std::string>(text), {});
    platform::ScriptedPanel::Deed deed;
    for (const std::string& field : content.fields) {
      deed.texts.push_back(remembers ? words.at(std::stoul(field.substr(5)) - 1) : "wrong");
    }
    return deed;
  }
  return platform::ScriptedPanel::Deed{{password, password}};
}

}  // namespace korvane::application
