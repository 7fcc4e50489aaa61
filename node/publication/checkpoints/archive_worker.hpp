#pragma once

#include <optional>

#include "foundation/concurrency/limits/budget_diagnostic.hpp"
#include "foundation/concurrency/limits/cancellation.hpp"
#include "foundation/concurrency/threads/threads.hpp"

namespace korvane::publication {

// Runs one piece of work on archives at a time on a thread of its own, "zer2-checkpoint-archive".
// Its owner asks now and then and never waits, but for the end. `Work` has a function `validate`.
template <class Work>
class ArchiveWorker {
 public:
  using Validated = decltype(std::declval<Work>().validate(Cancellation()))::value_type;

  ArchiveWorker() = default;
  ~ArchiveWorker() { static_cast<void>(stop()); }

  budget_diagnostic::Result<> start(Work work) {
    if (!idle()) return fail("checkpoint worker already owns a task or result");
    cancelled_ = Cancellation();
    outcome_ = std::make_shared<Outcome>();
    auto thread = start_thread(
        "zer2-checkpoint-archive", 0,
        [work = std::move(work), outcome = outcome_, cancelled = cancelled_]() mutable {
          *outcome = std::move(work).validate(cancelled);
        });
    thread_ = KORVANE_TRY(or_text(std::move(thread), "checkpoint archive worker creation failed"));
    return {};
  }

  // Takes the result over once the work has ended. Its failure is given once.
  budget_diagnostic::Result<> poll() {
    if (result_ || !thread_ || !thread_->finished()) return {};
    KORVANE_TRY(join());
    const std::shared_ptr<Outcome> outcome = std::exchange(outcome_, nullptr);
    result_ = KORVANE_TRY(*std::move(*outcome));
    return {};
  }

  // Lets the work end early. Does not wait.
  void cancel() const { cancelled_.cancel(); }
  // Waits for that, and forgets the result.
  budget_diagnostic::Result<> stop() {
    cancel();
    result_.reset();
    if (!thread_) return {};
    return join();
  }

  bool idle() const { return !thread_ && !result_; }
  bool running() const { return thread_ && !thread_->finished(); }
  std::optional<Validated> take() { return std::exchange(result_, std::nullopt); }

 private:
  using Outcome = std::optional<budget_diagnostic::Result<Validated>>;

  budget_diagnostic::Result<> join() {
    const auto ended = thread_->join();
    thread_.reset();
    return or_text(ended, "checkpoint archive worker panicked");
  }

  Cancellation cancelled_;
  std::shared_ptr<Outcome> outcome_;  // the thread's until it has ended
  std::optional<Thread> thread_;
  std::optional<Validated> result_;
};

}  // namespace korvane::publication
