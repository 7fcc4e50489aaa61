#pragma once

#include <utility>

#include "desktop/platform/system_events.hpp"

namespace korvane::platform {

// Events happen when a test calls for them, on the test's thread.
class ScriptedSystemEvents : public SystemEvents {
 public:
  bool watch(std::function<void(SystemEvent)> happened) override {
    happened_ = std::move(happened);
    return true;
  }
  bool lock_shortcut(std::function<void()> pressed) override {
    pressed_ = std::move(pressed);
    return true;
  }

  void stop() override { happened_ = nullptr, pressed_ = nullptr; }

  // Does nothing unless `watch` was called.
  void emit(SystemEvent event) const {
    if (happened_) happened_(event);
  }
  void press_lock_shortcut() const {
    if (pressed_) pressed_();
  }

 private:
  std::function<void(SystemEvent)> happened_;
  std::function<void()> pressed_;
};

}  // namespace korvane::platform
