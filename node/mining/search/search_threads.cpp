#include "node/mining/search/search_threads.hpp"

#include <fmt/format.h>

#include <utility>

namespace korvane::mining {
namespace {

constexpr std::size_t STACK = 262144;

}  // namespace

Result<std::unique_ptr<SearchThreads>> SearchThreads::start(unsigned count) {
  std::unique_ptr<SearchThreads> threads(new SearchThreads);
  for (std::size_t i = 0; i < count; ++i) {
    auto thread = KORVANE_TRY(start_thread(fmt::format("zer2-pow-{}", i), STACK,
                                           [self = threads.get(), i] { self->serve(i); }));
    threads->threads_.push_back(std::move(thread));
  }
  return threads;
}

SearchThreads::~SearchThreads() {
  {
    const std::lock_guard lock(mutex_);
    ended_ = true;
  }
  begun_.notify_all();
}

void SearchThreads::run(const std::function<void(std::size_t)>& work) {
  std::unique_lock lock(mutex_);
  work_ = &work;
  busy_ = threads_.size();
  ++round_;
  begun_.notify_all();
  done_.wait(lock, [this] { return busy_ == 0; });
  if (fault_) std::rethrow_exception(std::exchange(fault_, nullptr));
}

void SearchThreads::serve(std::size_t number) {
  std::unique_lock lock(mutex_);
  for (std::uint64_t round = 0;;) {
    // Waits without a timeout, until there is work or the destructor runs.
    begun_.wait(lock, [&] { return ended_ || round_ != round; });
    if (ended_) return;
    round = round_;
    const auto& work = *work_;
    lock.unlock();
    std::exception_ptr fault;
    try {
      work(number);
    } catch (...) {
      fault = std::current_exception();
    }
    lock.lock();
    if (fault) fault_ = fault;
    if (--busy_ == 0) done_.notify_one();
  }
}

}  // namespace korvane::mining
