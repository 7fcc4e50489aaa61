#pragma once

#include <cstddef>
#include <optional>
#include <type_traits>
#include <utility>

#include "foundation/concurrency/limits/cancellation.hpp"

namespace korvane {

// While it lives, loops of worker pools that this thread begins end early once `stop` is cancelled,
// and so do the loops within them. They throw this class's exception.
class Interruption {
 public:
  struct Interrupted {};

  explicit Interruption(const Cancellation& stop) : outer_(std::exchange(innermost, &stop)) {}
  ~Interruption() { innermost = outer_; }
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;

  // What ends the loops of this thread. Null: nothing does.
  static const Cancellation* current() { return innermost; }
  // One call of a loop that such a thread has begun, on whatever thread.
  static void call(const Cancellation* stop, const auto& body, std::size_t i) {
    if (stop == nullptr) return body(i);
    if (stop->cancelled()) throw Interrupted();
    const Interruption here(*stop);
    body(i);
  }

 private:
  static thread_local constinit const Cancellation* innermost;
  const Cancellation* const outer_;
};

// What a long computation gives. Nothing if it was cancelled meanwhile. No lock that others need
// may be taken in it: they would find it poisoned.
template <class Work>
std::optional<std::invoke_result_t<Work>> compute_until(const Cancellation& stop, Work&& work) {
  const Interruption here(stop);
  try {
    return std::forward<Work>(work)();
  } catch (const Interruption::Interrupted&) {
    return std::nullopt;
  }
}

}  // namespace korvane
