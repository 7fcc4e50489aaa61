#pragma once

#include "node/publication/export_directory/public_export.hpp"

// What this node has learnt of checkpoints from its peers and must know after a restart: the first
// certificate that it has seen for a height, a second one that contradicts it, and which final one
// is no longer of interest. Evidence that does not verify is never overwritten.
namespace korvane::publication {

// Whether two certificates that contradict each other are known for the height and roster of this
// one, which is remembered.
Result<bool> record_observed_quorum(PublicExport& files, const ledger::Certificate& certificate,
                                    const ledger::ActiveRoster& roster);

struct RetiredAnchor {
  std::uint64_t height = 0;
  Id block_id;

  bool operator==(const RetiredAnchor&) const = default;
};
// Remembers that this observed checkpoint is behind us, unless a later one is. Gives the latest.
Result<RetiredAnchor> record_observed_retirement(PublicExport& files,
                                                 const ledger::Statement& statement);
Result<std::optional<ledger::Certificate>> observed_retirement(const PublicExport& files);

// A certificate that contradicts the one which the store has accepted.
Result<> write_accepted_conflict(PublicExport& files, const chain_store::Store& store,
                                 const ledger::Certificate& accepted,
                                 const ledger::Certificate& competing);
Result<bool> accepted_conflict(const PublicExport& files, const chain_store::Store& store);

// Moves the cursor of a publication, whose bytes the caller has authenticated, into its record.
Result<> retire_checked_cursor(PublicExport& files, std::uint64_t anchor_height, ByteView cursor);

}  // namespace korvane::publication
