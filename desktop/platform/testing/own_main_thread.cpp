#include "desktop/platform/testing/own_main_thread.hpp"

namespace korvane::platform {

OwnMainThread::OwnMainThread() : thread_([this] { work(); }) {}

bool OwnMainThread::run(std::move_only_function<void()> task) {
  if (std::this_thread::get_id() == thread_.get_id()) {
    task();
    return true;
  }
  const std::lock_guard held(mutex_);
  if (ended_) return false;
  tasks_.push_back(std::move(task));
  changed_.notify_one();
  return true;
}

void OwnMainThread::end() {
  std::deque<std::move_only_function<void()>> dropped;
  {
    const std::lock_guard held(mutex_);
    ended_ = true;
    dropped.swap(tasks_);
    changed_.notify_one();
  }
  // Destroys the tasks that have not begun before it joins the thread: the running task may wait
  // for another thread, which waits for one of them.
  dropped.clear();
  if (thread_.joinable()) thread_.join();
}

void OwnMainThread::work() {
  std::unique_lock held(mutex_);
  while (true) {
    changed_.wait(held, [this] { return ended_ || !tasks_.empty(); });
    if (ended_) return;
    std::move_only_function<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    held.unlock();
    task();
    task = nullptr;
    held.lock();
  }
}

}  // namespace korvane::platform
