#pragma once

#include <signal.h>

namespace korvane::runtime {

// While this lives, SIGTERM and SIGINT ask the process to stop in order. One that comes
// more than a second later ends it at once; an earlier one is the same request, which a terminal
// and a program that starts nodes often both pass on. SIGPIPE does nothing: a closed standard error
// must not end a node. There is one at a time.
class StopSignals {
 public:
  StopSignals();
  ~StopSignals();
  StopSignals(const StopSignals&) = delete;
  StopSignals& operator=(const StopSignals&) = delete;

  bool received() const;

 private:
  struct sigaction terminate_, interrupt_, pipe_;  // as they were before
};

}  // namespace korvane::runtime
