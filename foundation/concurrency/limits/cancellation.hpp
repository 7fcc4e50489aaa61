#pragma once

#include <memory>

namespace korvane {

// A flag that is set once. Copies share it. A child is cancelled together with its parent, but not
// the parent with its child.
class Cancellation {
 public:
  Cancellation();

  void cancel() const;
  bool is_cancelled() const;
  Cancellation child() const;

  // Whether both are the same flag.
  bool operator==(const Cancellation&) const = default;

 private:
  struct Flag;
  explicit Cancellation(std::shared_ptr<Flag> flag);

  std::shared_ptr<Flag> flag_;
};

}  // namespace korvane
