#pragma once

#include "node/chain_store/store/store.hpp"

// How a node comes to its chain, whatever file that lies in. Other networks than those that follow
// checkpoints have one file, "chain.kvdb", and no selection.
namespace korvane::chain_store::generations {

// The chain that the folder holds. Chain files that are not selected are removed.
Result<Store> resume_selected(const Path& directory, ledger::Genesis genesis, WorkerPool& pool,
                              const ledger::StateLimits& limits = {});

// A new chain at its genesis, sealed by this identity, which lies in the folder already. Takes the
// place of a start that was not finished.
Result<Store> initialize_selected(const Path& directory, ledger::Genesis genesis, WorkerPool& pool,
                                  identity::NativeIdentity identity,
                                  const ledger::StateLimits& limits = {});

// Whether a new chain was begun here, or an import, and never finished. Both can be called again.
Result<bool> start_unfinished(const Path& directory);

// Refuses a folder that holds a chain.
Result<> check_free(const Path& directory, const ledger::Genesis& genesis);

// What both begin with: leaves the folder without a chain, and marks that one is being made. Only
// files without blocks are removed. Nothing for networks without a selection.
Result<std::optional<GenerationControl>> begin_start(const Path& directory,
                                                     const ledger::Genesis& genesis);

// The name of an import until it is whole.
inline Path import_file(const Path& directory) { return directory / "checkpoint-import.kvdb"; }

}  // namespace korvane::chain_store::generations
