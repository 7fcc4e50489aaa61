#include "node/publication/checkpoints/archive_worker.hpp"

namespace korvane::publication {

ArchiveWorker::~ArchiveWorker() { static_cast<void>(stop()); }

budget_diagnostic::Result<> ArchiveWorker::start(ArchiveWork work) {
  if (!idle()) return fail("checkpoint worker already owns a task or result");
  cancelled_ = Cancellation();
  outcome_ = std::make_shared<Outcome>();
  auto thread =
      start_thread("zer2-checkpoint-archive", 0,
                   [work = std::move(work), outcome = outcome_, cancelled = cancelled_]() mutable {
                     *outcome = std::move(work).validate(cancelled);
                   });
  thread_ = KORVANE_TRY(or_text(std::move(thread), "checkpoint archive worker creation failed"));
  return {};
}

budget_diagnostic::Result<> ArchiveWorker::join() {
  const auto ended = thread_->join();
  thread_.reset();
  return or_text(ended, "checkpoint archive worker panicked");
}

budget_diagnostic::Result<> ArchiveWorker::poll() {
  if (result_ || !thread_ || !thread_->finished()) return {};
  KORVANE_TRY(join());
  const std::shared_ptr<Outcome> outcome = std::exchange(outcome_, nullptr);
  result_ = KORVANE_TRY(*std::move(*outcome));
  return {};
}

budget_diagnostic::Result<> ArchiveWorker::stop() {
  cancel();
  result_.reset();
  if (!thread_) return {};
  return join();
}

}  // namespace korvane::publication
