#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "foundation/concurrency/threads/threads.hpp"

namespace korvane::wallet {

// A value that a thread of its own fetches.
template <class T>
class InBackground {
 public:
  InBackground(std::string name, std::function<T()> fetch)
      : job_(std::make_unique<Job>(std::move(fetch))) {
    auto thread = start_thread(std::move(name), 0, [job = job_.get()] { job->run(); });
    if (thread) thread_ = *std::move(thread);
  }

  // Waits for it. Once.
  T take() {
    // Without a thread the caller does it himself, as after an exception in one: he gets it then.
    if (thread_) static_cast<void>(thread_->join());
    if (!job_->value) job_->run();
    return *std::move(job_->value);
  }

 private:
  struct Job {
    explicit Job(std::function<T()> own) : fetch(std::move(own)) {}
    void run() { value.emplace(fetch()); }

    std::function<T()> fetch;
    std::optional<T> value;
  };

  std::unique_ptr<Job> job_;
  std::optional<Thread> thread_;  // gone before the job
};

}  // namespace korvane::wallet
