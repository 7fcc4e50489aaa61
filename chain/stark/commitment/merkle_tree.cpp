#include "chain/stark/commitment/merkle_tree.hpp"

#include <algorithm>
#include <bit>
#include <utility>

#include "chain/stark/field/kernels.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::stark {

MerkleTree::MerkleTree(unsigned log_leaves, unsigned cap_height)
    : log_leaves_(log_leaves),
      cap_height_(std::min(cap_height, log_leaves)),
      nodes_((std::size_t{2} << log_leaves) - (std::size_t{1} << cap_height_)) {}

void MerkleTree::build(WorkerPool& pool) {
  constexpr std::size_t PARENTS_PER_TASK = 1024;
  Digest* level = nodes_.data();
  for (unsigned height = log_leaves_; height > cap_height_; --height) {
    const std::size_t parents = std::size_t{1} << (height - 1);
    Digest* const above = level + 2 * parents;
    const std::size_t block = std::min(parents, PARENTS_PER_TASK);
    pool.parallel_for(parents / block, [&](std::size_t i) {
      compress_pairs(level + 2 * i * block, block, above + i * block);
    });
    level = above;
  }
}

std::span<const Digest> MerkleTree::cap() const {
  return std::span(nodes_).last(std::size_t{1} << cap_height_);
}

std::vector<Digest> MerkleTree::path(std::span<const std::size_t> indices) const {
  std::vector<std::size_t> known(indices.begin(), indices.end());
  std::ranges::sort(known);
  std::vector<Digest> path;
  const Digest* level = nodes_.data();
  for (unsigned height = log_leaves_; height > cap_height_; --height) {
    known.erase(std::ranges::unique(known).begin(), known.end());
    for (std::size_t i = 0; i < known.size(); ++i) {
      const std::size_t sibling = known[i] ^ 1;
      const bool is_known =
          (i != 0 && known[i - 1] == sibling) || (i + 1 != known.size() && known[i + 1] == sibling);
      if (!is_known) path.push_back(level[sibling]);
    }
    for (std::size_t& index : known) index >>= 1;
    level += std::size_t{1} << height;
  }
  return path;
}

bool authenticates(std::span<const Digest> path, std::span<const std::size_t> indices,
                   std::span<const Digest> leaves, unsigned log_leaves,
                   std::span<const Digest> cap) {
  std::vector<std::pair<std::size_t, Digest>> known;
  for (std::size_t i = 0; i < indices.size(); ++i) known.emplace_back(indices[i], leaves[i]);
  // If an index is given with two different leaves, both stay. They cannot both lead to the cap, so
  // the check fails.
  std::ranges::stable_sort(known, {}, [](const auto& node) { return node.first; });
  known.erase(std::ranges::unique(known).begin(), known.end());

  std::vector<Digest> children, parents;
  for (std::size_t width = std::size_t{1} << log_leaves; width > cap.size(); width >>= 1) {
    children.clear();
    std::size_t count = 0;
    for (std::size_t i = 0; i < known.size(); ++i) {
      const auto [index, digest] = known[i];
      if (i + 1 < known.size() && known[i + 1].first == (index ^ 1)) {
        children.insert(children.end(), {digest, known[++i].second});
      } else if (path.empty()) {
        return false;
      } else if (index % 2 == 0) {
        children.insert(children.end(), {digest, path.front()});
        path = path.subspan(1);
      } else {
        children.insert(children.end(), {path.front(), digest});
        path = path.subspan(1);
      }
      known[count++].first = index >> 1;
    }
    parents.resize(count);
    compress_pairs(children.data(), count, parents.data());
    known.resize(count);
    for (std::size_t i = 0; i < count; ++i) known[i].second = parents[i];
  }
  return path.empty() && std::ranges::all_of(known, [&](const auto& node) {
           return cap[node.first] == node.second;
         });
}

}  // namespace korvane::stark
