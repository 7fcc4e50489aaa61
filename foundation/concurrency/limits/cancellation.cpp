#include "foundation/concurrency/limits/cancellation.hpp"

#include <atomic>
#include <utility>

namespace korvane {

struct Cancellation::Flag {
  std::atomic<bool> set = false;
  std::shared_ptr<const Flag> parent;
};

Cancellation::Cancellation() : Cancellation(std::make_shared<Flag>()) {}
Cancellation::Cancellation(std::shared_ptr<Flag> flag) : flag_(std::move(flag)) {}

void Cancellation::cancel() const { flag_->set.store(true, std::memory_order_release); }

bool Cancellation::is_cancelled() const {
  for (const Flag* flag = flag_.get(); flag != nullptr; flag = flag->parent.get()) {
    if (flag->set.load(std::memory_order_acquire)) return true;
  }
  return false;
}

Cancellation Cancellation::child() const {
  auto flag = std::make_shared<Flag>();
  flag->parent = flag_;
  return Cancellation(std::move(flag));
}

}  // namespace korvane
