#pragma once

#include <functional>

#include "node/chain_store/store/store.hpp"

// A change to a branch that leaves the chain at most 24 blocks below its head, in the same file. As
// the store goes back first, the branch is executed before, on the side.
namespace korvane::chain_store {

struct ReplacementFailure {
  // The block of the branch that is invalid, counted from 0. Nothing: not now, for another reason.
  std::optional<std::uint64_t> rejected;
  std::string reason;

  std::string text() const;
};
template <class T = void>
using Replaced = std::expected<T, ReplacementFailure>;

struct ReplacementLimits {
  std::uint64_t blocks = 0;
  std::uint64_t body_bytes = 0;  // of all
  std::chrono::nanoseconds time{};
};

// The block of the branch at a position, counted from 0.
using ReplaySource = std::function<Result<StoredBlock>(std::uint64_t position)>;

class PrevalidatedReplacement {
 public:
  // Executes a branch, whose blocks must have these ids, on top of the ancestor. The store stays as
  // it is.
  static Replaced<PrevalidatedReplacement> create(Store& store, std::uint64_t ancestor_height,
                                                  const Id& ancestor_id, std::span<const Id> blocks,
                                                  const ReplacementLimits& limits,
                                                  const proofs::BlockVerifier& verifier,
                                                  const ReplaySource& source);

  // Takes the store back to the ancestor, if both it and the branch are what they were.
  Replaced<> begin(Store& store, const ReplaySource& source);
  // Then the blocks, in order.
  Replaced<ledger::CommittedBlock> append(Store& store, const ledger::Header& header,
                                          const ledger::Body& body,
                                          const proofs::BlockVerifier& verifier);
};

}  // namespace korvane::chain_store
