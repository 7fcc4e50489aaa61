#include "desktop/application/start/threads.hpp"

#include <utility>

namespace korvane::application {

Result<> RunningThreads::start(std::string name, std::move_only_function<void()> body) {
  constexpr std::size_t MOST = 2000;
  const std::lock_guard held(mutex_);
  std::erase_if(threads_, [](const Thread& thread) { return thread.is_finished(); });
  if (threads_.size() >= MOST) return fail("too many threads");
  threads_.push_back(KORVANE_TRY(start_thread(std::move(name), 0, std::move(body))));
  return {};
}

}  // namespace korvane::application
