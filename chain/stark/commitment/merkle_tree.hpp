#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "chain/stark/commitment/raw_vector.hpp"
#include "chain/stark/field/digest.hpp"

namespace korvane {
class WorkerPool;
}

namespace korvane::stark {

// A binary tree over 2^k leaves. What commits to it is its cap: all digests of one level near the
// top.
class MerkleTree {
 public:
  MerkleTree() = default;
  // Fill leaves(), then build().
  MerkleTree(unsigned log_leaves, unsigned cap_height);

  std::span<Digest> leaves() { return std::span(nodes_).first(std::size_t{1} << log_leaves_); }
  void build(WorkerPool& pool);

  std::span<const Digest> cap() const;
  // The digests from which, with the leaves of these indices, the cap follows: level by level from
  // the leaves up, in ascending order, each sibling that is not itself known.
  std::vector<Digest> path(std::span<const std::size_t> indices) const;

 private:
  unsigned log_leaves_ = 0;
  unsigned cap_height_ = 0;  // never above the tree
  RawVector<Digest> nodes_;  // level after level, leaves first
};

// Whether these leaves stand at their indices under the cap of a tree with 2^log_leaves of them.
// Repeated indices are fine if their leaves agree; digests that are not needed are not.
bool authenticates(std::span<const Digest> path, std::span<const std::size_t> indices,
                   std::span<const Digest> leaves, unsigned log_leaves,
                   std::span<const Digest> cap);

}  // namespace korvane::stark
