#pragma once

#include "node/publication/wallet_history/artifact_budget.hpp"
#include "node/publication/wallet_history/generation_records.hpp"

// Each head has a manifest and mostly a chunk that no other head shares. They go once no wallet can
// be reading them: kept for good, they would soon take more of the disk than the history itself.
namespace korvane::publication::wallet_history {

// Those of one generation. Whatever is not there any more is skipped.
void remove_generation(PublicExport& files, ArtifactBudget& disk,
                       const ledger::HistoryContext& context, const Entry& generation);

// All but those of these generations, after a kill. If one of them cannot be read, everything
// stays.
Result<> remove_other_generations(PublicExport& files, ArtifactBudget& disk,
                                  const ledger::HistoryContext& context,
                                  std::span<const Entry> kept);

}  // namespace korvane::publication::wallet_history
