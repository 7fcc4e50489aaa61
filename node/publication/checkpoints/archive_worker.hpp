#pragma once

#include "foundation/concurrency/threads/threads.hpp"
#include "node/publication/checkpoints/archive_work.hpp"

namespace korvane::publication {

// Runs one piece of archive work at a time on a thread of its own, "zer2-checkpoint-archive". Its
// owner asks now and then and never waits, but for the end.
class ArchiveWorker {
 public:
  ArchiveWorker() = default;
  ~ArchiveWorker();

  budget_diagnostic::Result<> start(ArchiveWork work);
  // Takes the result over once the work has ended. Its failure is given once.
  budget_diagnostic::Result<> poll();
  // Lets the work end early. Does not wait.
  void cancel() const { cancelled_.cancel(); }
  // Waits for that, and forgets the result.
  budget_diagnostic::Result<> stop();

  bool idle() const { return !thread_ && !result_; }
  std::optional<ValidatedArchive> take() { return std::exchange(result_, std::nullopt); }

 private:
  using Outcome = std::optional<budget_diagnostic::Result<ValidatedArchive>>;

  budget_diagnostic::Result<> join();

  Cancellation cancelled_;
  std::shared_ptr<Outcome> outcome_;  // the thread's until it has ended
  std::optional<Thread> thread_;
  std::optional<ValidatedArchive> result_;
};

}  // namespace korvane::publication
