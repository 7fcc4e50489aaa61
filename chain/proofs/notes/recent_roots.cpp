#include "chain/proofs/notes/recent_roots.hpp"

#include <utility>

#include "chain/stark/field/kernels.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::proofs {

AnchorTree::AnchorTree(std::vector<Digest> leaves) {
  KORVANE_REQUIRE(leaves.size() == ANCHOR_RING, "wrong number of recent roots");
  levels_.push_back(std::move(leaves));
  while (levels_.back().size() > 1) {
    const std::vector<Digest>& below = levels_.back();
    std::vector<Digest> level(below.size() / 2);
    stark::compress_pairs(below.data(), level.size(), level.data());
    levels_.push_back(std::move(level));
  }
}

void AnchorTree::replace(std::uint64_t height, const Digest& entry) {
  std::size_t position = height % ANCHOR_RING;
  levels_[0][position] = entry;
  for (std::size_t level = 0; level < ANCHOR_DEPTH; ++level) {
    const Digest* const pair = &levels_[level][position & ~std::size_t{1}];
    position /= 2;
    levels_[level + 1][position] = stark::compress(pair[0], pair[1]);
  }
}

std::vector<PathStep> AnchorTree::path(std::uint64_t height) const {
  std::vector<PathStep> path(ANCHOR_DEPTH);
  std::size_t position = height % ANCHOR_RING;
  for (std::size_t level = 0; level < ANCHOR_DEPTH; ++level, position /= 2) {
    path[level] = {levels_[level][position ^ 1], position % 2 == 1};
  }
  return path;
}

void RecentRoots::insert(std::uint64_t height, const Digest& root, std::uint64_t base_fee) {
  leaves_[height % ANCHOR_RING] = Hasher::anchor_entry(root, height, base_fee);
}

}  // namespace korvane::proofs
