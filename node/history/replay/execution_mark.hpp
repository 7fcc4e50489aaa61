#pragma once

#include <map>

#include "chain/ledger/execution/engine.hpp"
#include "foundation/concurrency/limits/budget.hpp"
#include "node/history/capture/error.hpp"

namespace korvane::history {

// What a state was, for the files of a checkpoint to be compared with. Making one costs a hash of
// the whole state.
struct ExecutionMark {
  std::uint64_t snapshot_bytes = 0;
  Id snapshot_digest;  // SHA-256 of the encoding
  Id governance_digest;

  static HistoryResult<ExecutionMark> capture(const ledger::Engine& engine, const Id& parent_id,
                                              WorkerPool& pool);
};
using ExecutionMarks = std::map<std::uint64_t, ExecutionMark>;  // by height

// Memory to hold the engine's state and its snapshot, and to execute one more block of that size.
HistoryResult<Budget::Reservation> reserve_execution(const ledger::Engine& engine,
                                                     std::uint64_t frame_bytes,
                                                     const Budget& budget);

}  // namespace korvane::history
