#pragma once

#include "foundation/concurrency/threads/threads.hpp"
#include "node/history/capture/control.hpp"

namespace korvane::local_services::historical {

// Who the node is, for those who ask it for past blocks. The texts are hex.
struct Serving {
  std::string directory;  // of the node
  std::string release;    // as the operator calls what he runs
  std::string run_id;
  std::string executable;  // its SHA-256
  Id source_node;
  Budget budget;
  Cancellation stop;
};

// Answers the files that `historical-submit` leaves, until it is stopped. What lies there from an
// earlier run is removed. The driver must outlive it.
Result<Thread> serve_history(Guarded<chain_driver::Driver>& driver, const ledger::Genesis& genesis,
                             const Serving& serving);

}  // namespace korvane::local_services::historical
