#pragma once

#include <functional>
#include <optional>

#include "desktop/platform/panel.hpp"
#include "foundation/concurrency/time/clock.hpp"
#include "foundation/values/errors/command_error.hpp"

namespace korvane::prompts {

// What the user has typed. Nothing if he cancelled, or the panel went away before he was done.
using Typed = CommandResult<std::optional<SecretBytes>>;

// Whether the answer is still wanted, from the wallet session that asks for example. Called on the
// window's thread, several times a second.
using StillCurrent = std::function<bool()>;

// Where the prompts appear. Both outlive them.
struct Screen {
  platform::Panel& panel;
  const Clock& clock;
};

// Shows the panel; NATIVE_PASSWORD_UNAVAILABLE if nobody can see it.
CommandResult<platform::PanelAnswer> show(const Screen& screen, platform::PanelContent content,
                                          const platform::PanelWatch& watch);

std::unexpected<CommandError> unavailable();

// Behind what is said of new words. It holds also in the panels after them. Whoever has not heard
// it has some on paper that open nothing.
constexpr std::string_view NEW_WORDS_GO =
    " If you go to another window, or take more than five minutes, you start again with other "
    "words.";

// Secrets stay on the screen for five minutes at most.
class TimeLimit {
 public:
  explicit TimeLimit(const Clock& clock) : clock_(clock), start_(clock.monotonic()) {}
  bool is_over() const { return clock_.monotonic() - start_ >= std::chrono::minutes(5); }

 private:
  const Clock& clock_;
  Instant start_;
};

}  // namespace korvane::prompts
