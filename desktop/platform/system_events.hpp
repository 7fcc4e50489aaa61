#pragma once

#include <cstdint>
#include <functional>

namespace korvane::platform {

enum class SystemEvent : std::uint8_t {
  will_sleep,    // the computer waits with it until the callback has returned, up to a few seconds
  woke,          // from sleep
  screen_off,    // or locked
  session_left,  // another user has the screen, or nobody
};

// What happens to the whole computer. Callbacks come one after the other, from a thread of their
// own: they see events also while the window's thread is busy, and may wait for a lock.
class SystemEvents {
 public:
  virtual ~SystemEvents() = default;

  // Once. False if this system tells nothing of this kind.
  virtual bool watch(std::function<void(SystemEvent)> happened) = 0;
  // Once. Ctrl+Shift+L, whichever application is in front. False if this system has no such
  // shortcuts, or somebody else has taken this one.
  virtual bool lock_shortcut(std::function<void()> pressed) = 0;
  // Waits for the callback that runs; there is none afterwards.
  virtual void stop() = 0;
};

}  // namespace korvane::platform
