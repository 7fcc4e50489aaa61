#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "desktop/platform/main_thread.hpp"

namespace korvane::platform {

// A thread that plays the window's.
class OwnMainThread : public MainThread {
 public:
  OwnMainThread();
  ~OwnMainThread() override { end(); }

  bool run(std::move_only_function<void()> task) override;
  // As when the application ends: waits for the running task and destroys the others.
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
