#pragma once

#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/json/value.hpp"
#include "node/chain_store/branches/branch_store.hpp"

namespace korvane::chain_driver {

// Two branches that went their own ways for long: people should know.
struct ForkDepthWarning {
  std::array<Id, 2> fork;  // the first block of each, the smaller id first
  std::uint64_t depth = 0;
  std::uint64_t ancestor_height = 0;
  Instant observed;

  // Nothing for an ordinary change.
  static std::optional<ForkDepthWarning> from_path(const chain_store::branches::CandidatePath& path,
                                                   Instant now);
  // For the status of the node, for two minutes.
  std::optional<JsonValue> status_at(Instant now) const;
};

}  // namespace korvane::chain_driver
