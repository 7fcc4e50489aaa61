#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>

#include "desktop/platform/panel.hpp"

namespace korvane::platform {

// Types in place of the user, on the thread that asks.
class ScriptedPanel : public Panel {
 public:
  struct UserAction {
    std::vector<std::string> texts = {};    // one for each field; each replaces what the field held
    PanelEnd pressed = PanelEnd::accepted;  // `accepted` or `generate`
  };
  struct ShownPanel {
    const PanelContent& content;
    const PanelState& state;
    bool refused;  // the panel has not accepted the user's last texts
  };
  // The user's answer to a panel. Empty if the user cancels.
  using User = std::function<std::optional<UserAction>(const ShownPanel&)>;

  explicit ScriptedPanel(User user) : user_(std::move(user)) {}

  PanelAnswer run(PanelContent content, const PanelWatch& watch) override;

  std::atomic<bool> available = true;  // if false, no panel is shown, as when the application ends

 private:
  User user_;
};

}  // namespace korvane::platform
