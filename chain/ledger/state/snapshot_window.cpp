#include "chain/ledger/state/snapshot_window.hpp"

#include <algorithm>

#include "chain/ledger/economics/subsidy.hpp"
#include "chain/proofs/notes/hasher.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

std::vector<Digest> ring_with(std::uint64_t height, const Digest& tree_root) {
  std::vector<Digest> ring(proofs::ANCHOR_RING);
  ring[height % proofs::ANCHOR_RING] =
      proofs::Hasher::anchor_entry(tree_root, height, base_fee(height));
  return ring;
}

}  // namespace

std::string_view text(SnapshotError error) {
  switch (error) {
    case SnapshotError::out_of_window:
      return "expired or future canonical snapshot";
    case SnapshotError::absent:
      return "unknown or removed canonical snapshot";
  }
  return "";
}

SnapshotWindow::SnapshotWindow(const Digest& tree_root, const Id& genesis_id)
    : anchors_(ring_with(0, tree_root)) {
  snapshots_.push_back({tree_root.to_bytes(), anchors_.root().to_bytes(), genesis_id, 0});
}

SnapshotWindow::SnapshotWindow(std::vector<CanonicalSnapshot> snapshots, std::vector<Digest> ring)
    : snapshots_(std::move(snapshots)), anchors_(std::move(ring)) {}

std::optional<SnapshotWindow> SnapshotWindow::restore(std::vector<CanonicalSnapshot> snapshots) {
  if (snapshots.empty() || snapshots.size() != count_at(snapshots.back().height)) {
    return std::nullopt;
  }
  std::vector<Digest> ring(proofs::ANCHOR_RING);
  for (std::size_t i = 0; i < snapshots.size(); ++i) {
    const CanonicalSnapshot& snapshot = snapshots[i];
    const auto tree_root = Digest::from_bytes(snapshot.tree_root.bytes);
    if (!tree_root || !Digest::from_bytes(snapshot.anchor_root.bytes) ||
        snapshot.height != snapshots.front().height + i) {
      return std::nullopt;
    }
    ring[snapshot.height % proofs::ANCHOR_RING] =
        proofs::Hasher::anchor_entry(*tree_root, snapshot.height, base_fee(snapshot.height));
  }
  return SnapshotWindow(std::move(snapshots), std::move(ring));
}

void SnapshotWindow::push(const Digest& tree_root, const Id& block_id) {
  const std::uint64_t height = newest().height + 1;
  anchors_.replace(height, proofs::Hasher::anchor_entry(tree_root, height, base_fee(height)));
  if (snapshots_.size() == MOST) snapshots_.erase(snapshots_.begin());
  snapshots_.push_back({tree_root.to_bytes(), anchors_.root().to_bytes(), block_id, height});
}

std::expected<CanonicalSnapshot, SnapshotError> SnapshotWindow::find(
    const SnapshotReference& reference, std::uint64_t height) const {
  if (reference.height > height || height - reference.height >= MOST) {
    return std::unexpected(SnapshotError::out_of_window);
  }
  const std::uint64_t oldest = snapshots_.front().height;
  if (reference.height < oldest || reference.height > newest().height) {
    return std::unexpected(SnapshotError::absent);
  }
  const CanonicalSnapshot& snapshot = snapshots_[reference.height - oldest];
  if (snapshot.block_id != reference.block_id) return std::unexpected(SnapshotError::absent);
  return snapshot;
}

Bytes SnapshotWindow::encode() const {
  ByteWriter writer(8 + 137 * snapshots_.size());
  writer.u64(snapshots_.size());
  for (const CanonicalSnapshot& snapshot : snapshots_) {
    writer.u64(snapshot.height);
    if (&snapshot == &snapshots_.back() && snapshot.height > 0) {
      writer.u8(1);
    } else {
      writer.u8(0).bytes(snapshot.block_id);
    }
    writer.bytes(snapshot.tree_root).bytes(snapshot.anchor_root);
  }
  return std::move(writer).take();
}

}  // namespace korvane::ledger
