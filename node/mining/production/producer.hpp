#pragma once

#include "node/mining/production/context.hpp"
#include "node/mining/production/staging.hpp"

namespace korvane::mining {

// Keeps one round of production after the other going. What may pass by itself is tried again after
// five minutes at most.
class Supervisor {
 public:
  using RunRound = std::function<Outcome<>(const Cancellation& round)>;

  explicit Supervisor(const Context& context) : context_(context) {}

  // Until the node stops, or something fails for good.
  Outcome<> supervise(const RunRound& run_round);
  // About once a second, on another thread.
  void look();

 private:
  Outcome<> report(const Failure& failure);

  const Context& context_;
};

// The thread of a node that makes blocks. Ends with the node.
Result<> run(const Context& context, Staging& staging);

}  // namespace korvane::mining
