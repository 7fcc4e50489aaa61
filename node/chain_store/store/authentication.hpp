#pragma once

#include <chrono>

#include "chain/ledger/execution/engine.hpp"
#include "node/chain_store/generations/import_marker.hpp"
#include "node/chain_store/store/committed_state.hpp"
#include "node/chain_store/store/records.hpp"

// From a file to the state that it holds, without executing a block: nothing is taken that this
// node has not sealed.
namespace korvane::chain_store {

// Where the time goes when a store is opened.
struct OpeningTimes {
  using Duration = std::chrono::duration<double, std::milli>;
  Duration file{}, headers{}, spends{};
  Duration nullifiers{}, notes{};  // side by side
  Duration state{};
};

struct AuthenticatedState {
  ledger::Engine engine;
  RowHashes hashes;
  ImportedCheckpoint imported;
  OpeningTimes times;
};

// What the file must belong to.
struct StateOwner {
  const ledger::Genesis& genesis;
  const identity::Descriptor& descriptor;
  const ledger::StateLimits& limits;
  WorkerPool& pool;
};

// For a file that was just opened.
Result<AuthenticatedState> authenticate(const database::ReadTransaction& read,
                                        const StateOwner& owner);

// For one that has gone back to this block and is not committed yet.
Result<AuthenticatedState> verify_restored(const database::WriteTransaction& write,
                                           const HeadRecord& point, const StateOwner& owner);

}  // namespace korvane::chain_store
