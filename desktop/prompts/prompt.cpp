#include "desktop/prompts/prompt.hpp"

namespace korvane::prompts {

std::unexpected<CommandError> unavailable() {
  return std::unexpected(
      CommandError{"NATIVE_PASSWORD_UNAVAILABLE", "Native password entry is not available."});
}

CommandResult<platform::PanelAnswer> show(const Screen& screen, platform::PanelContent content,
                                          const platform::PanelWatch& watch) {
  platform::PanelAnswer answer = screen.panel.run(std::move(content), watch);
  if (answer.end == platform::PanelEnd::unavailable) return unavailable();
  return answer;
}

}  // namespace korvane::prompts
