#pragma once

#include "node/chain_store/store/published_checkpoint.hpp"
#include "node/chain_store/store/store.hpp"

// The newest checkpoint that is final for this node. The chain never goes back behind it.
namespace korvane::chain_store {

// So many blocks lie above a checkpoint's, before it can be signed.
inline constexpr std::uint64_t CONFIRMATIONS = 24;

Result<std::optional<ledger::Certificate>> finalized_checkpoint(const Store& store);

// An older one than the store has changes nothing.
Result<> admit_finalized_checkpoint(Store& store, const PublishedCheckpoint& checkpoint);

// Whether this certificate names a block that the chain does not have, above its own final one. The
// chain may also just be shorter.
Result<bool> certifies_another_branch(const Store& store, const ledger::Certificate& certificate);

// A seal that only this node can make, for the certificates of two checkpoints that contradict each
// other.
Result<identity::DualSignature> bind_conflict_evidence(const Store& store, ByteView evidence);
Result<> verify_conflict_evidence(const Store& store, ByteView evidence, ByteView seal);

}  // namespace korvane::chain_store
