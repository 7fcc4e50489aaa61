#pragma once

#include "node/chain_store/retention/policy.hpp"
#include "node/chain_store/store/published_checkpoint.hpp"
#include "node/chain_store/store/store.hpp"

namespace korvane::chain_store::retention {

struct HeightRange {  // both included
  std::uint64_t first = 0;
  std::uint64_t last = 0;
};

struct TickReport {
  std::uint64_t removed_blocks = 0;
  std::uint64_t removed_encoded_bytes = 0;
  std::uint64_t pruned_through = 0;  // the floor: no body at or below it
  std::optional<Decision> alarm;     // why nothing can go
  bool more_eligible = false;        // call again soon
};

// Removes the bodies of old blocks, a few at a time. One for each run of the node.
class Maintenance {
 public:
  static Result<Maintenance> create(const Policy& policy);

  // `checkpoint` only while it is published and current. Pinned heights stay, and what is above
  // them.
  Result<TickReport> tick(Store& store, const PublishedCheckpoint* checkpoint,
                          std::uint64_t unix_seconds, std::uint64_t monotonic_seconds,
                          const Budget& budget, std::span<const HeightRange> pinned);
};

}  // namespace korvane::chain_store::retention
