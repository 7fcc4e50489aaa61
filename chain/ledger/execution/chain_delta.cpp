#include "chain/ledger/execution/chain_delta.hpp"

#include <algorithm>

namespace korvane::ledger {

Result<> ChainDelta::check_parent(const State& state) const {
  if (state.head().tip != parent || state.head().tree.root() != parent_root) {
    return fail("chain delta parent differs");
  }
  return {};
}

Result<ChainPreview> ChainPreview::create(const State& state, const ChainDelta& delta) {
  KORVANE_TRY(delta.check_parent(state));
  return ChainPreview(state, delta);
}

ChainPreview::ChainPreview(const State& state, const ChainDelta& delta)
    : state_(state), delta_(delta), new_notes_(delta.notes) {
  std::ranges::sort(new_notes_);
}

std::expected<CanonicalSnapshot, SnapshotError> ChainPreview::snapshot_checked(
    const SnapshotReference& reference) const {
  return head().snapshots.find(reference, head().tip.height);
}

bool ChainPreview::is_spent(const Nullifier& nullifier) const {
  return head().nullifiers.contains(nullifier);
}

bool ChainPreview::has_note(const EncodedDigest& commitment) const {
  return std::ranges::binary_search(new_notes_, commitment) || state_.has_note(commitment);
}

}  // namespace korvane::ledger
