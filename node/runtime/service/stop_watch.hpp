#pragma once

#include <memory>
#include <string>

#include "foundation/concurrency/limits/cancellation.hpp"
#include "foundation/concurrency/threads/threads.hpp"
#include "node/runtime/service/stop_signals.hpp"

namespace korvane::runtime {

// Raises the node's stop flag when an operator asks for it, by a signal or by a request in the data
// directory. It has a thread of its own, because every other one may just be busy with a block.
class StopWatch {
 public:
  // `signals` must outlive it.
  static Result<StopWatch> start(const StopSignals& signals, std::string directory,
                                 std::string run_id, Cancellation stop);

  // After the flag was raised. Why it was, if no operator has asked for it.
  Result<> finish();

 private:
  struct Finding {
    Result<> trouble;  // of looking for requests
  };
  StopWatch(Thread thread, std::shared_ptr<Finding> finding)
      : finding_(std::move(finding)), thread_(std::move(thread)) {}

  std::shared_ptr<Finding> finding_;
  Thread thread_;
};

}  // namespace korvane::runtime
