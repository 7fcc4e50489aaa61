#include "desktop/platform/testing/own_main_loop.hpp"

namespace korvane::platform {

Result<> OwnMainLoop::live(const std::string&, Life& life) {
  const Result<> started = ask_on(thread_, [&life] { return life.start(); }).value();
  if (started) {
    std::unique_lock held(mutex_);
    changed_.wait(held, [this] { return quits_; });
  }
  ask_on(thread_, [&life] { return life.ending(), true; });
  thread_.end();
  life.clean_up();
  return started;
}

void OwnMainLoop::quit() {
  const std::lock_guard held(mutex_);
  quits_ = true;
  changed_.notify_all();
}

}  // namespace korvane::platform
