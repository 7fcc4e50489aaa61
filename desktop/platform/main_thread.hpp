#pragma once

#include <functional>
#include <future>
#include <optional>
#include <type_traits>
#include <utility>

namespace korvane::platform {

// The thread of the window. Only it may touch what the user sees.
class MainThread {
 public:
  virtual ~MainThread() = default;

  // Runs the task there: at once if the caller is on it, else soon, behind those that were handed
  // over before. Tasks must not wait. Once the application ends, tasks are destroyed without having
  // run, also those that were accepted; false if this one was refused at once.
  virtual bool run(std::move_only_function<void()> task) = 0;
};

// Waits for what `question` answers on the thread of the window; an exception comes back too.
// Nothing if the application ended first. Needs no limit: the end of the application is one.
template <class Question, class Answer = std::invoke_result_t<Question&>>
  requires(!std::is_void_v<Answer>)
std::optional<Answer> ask_on(MainThread& thread, Question question) {
  std::packaged_task<Answer()> task(std::move(question));
  std::future<Answer> answer = task.get_future();
  thread.run(std::move(task));
  try {
    return answer.get();
  } catch (const std::future_error&) {  // the task was destroyed
    return std::nullopt;
  }
}

}  // namespace korvane::platform
