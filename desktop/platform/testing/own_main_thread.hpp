#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "desktop/platform/main_thread.hpp"

namespace korvane::platform {

// Takes the place of the window's thread in tests.
class OwnMainThread : public MainThread {
 public:
  OwnMainThread();
  ~OwnMainThread() override { end(); }

  bool run(std::move_only_function<void()> task) override;
  // Waits for the running task and destroys the others, as the end of the application does.
  void end();

 private:
  void work();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::move_only_function<void()>> tasks_;
  bool ended_ = false;
  std::thread thread_;
};

}  // namespace korvane::platform
