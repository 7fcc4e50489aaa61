#pragma once

#include "desktop/wallet/scan/in_background.hpp"
#include "desktop/wallet/scan/served_chain.hpp"
#include "desktop/wallet_engine/light_client/header_history.hpp"
#include "foundation/concurrency/time/clock.hpp"

namespace korvane::wallet {

// Checks the proofs of work of the blocks that come next, on all cores, while one thread takes in
// those before them. That is nearly all that a long scan waits for.
class WorkAhead {
 public:
  // Pool and clock outlive it.
  WorkAhead(WorkerPool& pool, const Clock& clock) : pool_(pool), clock_(clock) {}

  // Goes on behind these headers, of which `tip` and `history` are the verified ones before. Up to
  // the end of the chain.
  void begin(const ServedChain& served, const wallet_engine::HeaderHistory& history,
             ledger::HeaderTip tip, std::span<const ledger::Header> next);
  // The hash of a block's proof of work. Waits for it. Nothing: it is not checked here.
  std::optional<Id> work_of(std::uint64_t height, const Id& block_id);

 private:
  // Of neighbours. Each thread of the pool makes a machine for them, which takes a while.
  struct Run {
    std::uint64_t first = 0;
    std::vector<Id> block_ids;
    std::vector<Id> work;
  };
  struct Line {
    ServedChain served;
    wallet_engine::HeaderHistory history;
    ledger::HeaderTip tip;

    bool add(std::span<const ledger::Header> headers, Run* run);
  };

  void go_on();
  std::optional<Run> check_next();

  WorkerPool& pool_;
  const Clock& clock_;
  std::optional<Line> line_;  // the thread's, as long as one runs
  Run run_;
  std::uint64_t coming_first_ = 0;
  std::optional<InBackground<std::optional<Run>>> coming_;  // gone before the rest
};

}  // namespace korvane::wallet
