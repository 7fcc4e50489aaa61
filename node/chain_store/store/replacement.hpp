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
using ReplacementResult = std::expected<T, ReplacementFailure>;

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
  static ReplacementResult<PrevalidatedReplacement> create(
      Store& store, std::uint64_t ancestor_height, const Id& ancestor_id,
      std::span<const Id> blocks, const ReplacementLimits& limits,
      const proofs::BlockVerifier& verifier, const ReplaySource& source);

  // Takes the store back to the ancestor, if both it and the branch are what they were.
  ReplacementResult<> begin(Store& store, const ReplaySource& source);
  // Then the blocks, in order.
  ReplacementResult<ledger::CommittedBlock> append(Store& store, const ledger::Header& header,
                                                   const ledger::Body& body,
                                                   const proofs::BlockVerifier& verifier);

 private:
  // What a block of the branch must be.
  struct Material {
    Id block_id;
    Id body_commitment;
    std::uint64_t body_length = 0;
  };

  PrevalidatedReplacement(CheckpointRevision base, std::uint64_t ancestor_height,
                          const Id& ancestor_id, const ReplacementLimits& limits)
      : base_(std::move(base)),
        ancestor_height_(ancestor_height),
        ancestor_id_(ancestor_id),
        limits_(limits) {}
  ReplacementResult<> check(std::uint64_t position, const ledger::Header& header,
                            const ledger::Body& body) const;
  ReplacementResult<> check_base(const Store& store, std::string_view changed) const;

  CheckpointRevision base_;  // the store as it was, and then after each change of ours
  std::uint64_t ancestor_height_;
  Id ancestor_id_;
  ReplacementLimits limits_;
  std::vector<Material> material_;
  std::size_t appended_ = 0;
};

}  // namespace korvane::chain_store
