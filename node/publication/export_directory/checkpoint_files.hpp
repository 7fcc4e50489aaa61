#pragma once

#include "node/publication/checkpoints/prepared_checkpoint.hpp"

// What the node writes about checkpoints: a candidate for each that it has prepared, its own votes,
// and the newest final one for wallets and new nodes. The cursor "checkpoint-zer2.json" names the
// files of that one and is always written last.
//
// Each operation that takes the store asks first whether the directory belongs to it.
namespace korvane::publication {

// Afterwards the checkpoint's snapshot lies in this file.
Result<> write_candidate(PublicExport& files, const chain_store::Store& store,
                         PreparedCheckpoint& prepared);
// The same for a checkpoint that must still be current.
Result<> retain_prepared(PublicExport& files, const chain_store::Store& store,
                         PreparedCheckpoint& prepared);

Result<PreparedCheckpoint> accept_proposal(PublicExport& files, chain_store::Store& store,
                                           ledger::CheckpointProposal proposal,
                                           const proofs::BlockVerifier& verifier);
// The candidate for the newest eligible anchor, saved or new. Nothing if there is no anchor yet.
Result<std::optional<PreparedCheckpoint>> prepare_checkpoint(PublicExport& files,
                                                             chain_store::Store& store,
                                                             const proofs::BlockVerifier& verifier);

// A vote that the signer's own history has let pass.
Result<> record_custody_vote(PublicExport& files, const chain_store::Store& store,
                             PreparedCheckpoint& prepared, const ledger::Vote& vote);
// Signs without such a history, on networks that do not stay on certified branches. The first vote
// of a slot stays the only one.
Result<ledger::Vote> sign_vote(PublicExport& files, const chain_store::Store& store,
                               PreparedCheckpoint& prepared, std::uint8_t slot,
                               const crypto::MlDsaKey& key,
                               std::span<const std::uint8_t, 32> randomness);

Result<std::string> publication_cursor(const PublicExport& files,
                                       const CertifiedCheckpoint& certified);
// False: this very certificate is published already.
Result<bool> publish_checkpoint(PublicExport& files, const chain_store::Store& store,
                                CertifiedCheckpoint& certified);
// One that was found after a restart.
Result<> remember_publication(PublicExport& files, const CertifiedCheckpoint& certified);
Result<> withdraw_checkpoint(PublicExport& files, const CertifiedCheckpoint& certified);

}  // namespace korvane::publication
