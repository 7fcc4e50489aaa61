#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace korvane::sync {

// Wakes the threads that pause because there was nothing to do.
class News {
 public:
  void notify() {
    {
      const std::lock_guard held(mutex_);
      ++count_;
    }
    notified_.notify_all();
  }
  // Waits for more news than `seen`, at most `longest`, and updates `seen`.
  void wait(std::uint64_t& seen, std::chrono::milliseconds longest) {
    std::unique_lock held(mutex_);
    notified_.wait_for(held, longest, [&] { return count_ != seen; });
    seen = count_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable notified_;
  std::uint64_t count_ = 0;
};

}  // namespace korvane::sync
