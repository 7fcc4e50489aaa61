#include "desktop/platform/testing/scripted_panel.hpp"

namespace korvane::platform {

PanelAnswer ScriptedPanel::run(PanelContent content, const PanelWatch& watch) {
  if (!available) return {};
  PanelTexts texts(content.fields.size() + !content.open_field.empty());
  PanelState state = watch(texts, false);
  for (bool refused = false; !state.obsolete; refused = true) {
    const std::optional<UserAction> action = user_({content, state, refused});
    if (!action) break;
    for (std::size_t i = 0; i < texts.size() && i < action->texts.size(); ++i) {
      texts[i] = SecretBytes(bytes_of(action->texts[i]));
    }
    state = watch(texts, false);
    if (state.obsolete) break;
    if (action->pressed == PanelEnd::generate && !content.generate.empty()) {
      return {PanelEnd::generate, {}};
    }
    if (!state.accepts) continue;  // the button cannot be pressed
    state = watch(texts, true);
    if (state.accepts && !state.obsolete) return {PanelEnd::accepted, std::move(texts)};
  }
  return {PanelEnd::cancelled, {}};
}

}  // namespace korvane::platform
