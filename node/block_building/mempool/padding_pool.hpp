#pragma once

#include "chain/ledger/execution/chain_delta.hpp"
#include "chain/proofs/proving/block_verifier.hpp"
#include "node/block_building/templates/position.hpp"

namespace korvane::block_building {

// Why there is not enough padding for a template.
enum class PaddingError : std::uint8_t {
  shortfall_limit,
  network_mismatch,
  insufficient,
  reservations_exhausted,
  private_template_still_owned,
};

// Transactions that move nothing, proved in advance, and those that wait only for this node's own
// blocks. Used under the owner lock.
class PaddingPool {
 public:
  static constexpr std::uint64_t MOST_BYTES = 68'157'440;
  static constexpr std::size_t MOST_ENTRIES = 128;
  static constexpr std::uint64_t ENTRY_BYTES = 660'590;  // what one may take

  virtual ~PaddingPool() = default;

  virtual std::uint64_t bytes() const = 0;
  virtual std::size_t entries() const = 0;

  // `chosen` are positions of the same template: nothing may spend or make the same notes.
  virtual std::size_t compatible_count(const CandidatePositions& chosen) const = 0;
  // `unpublished`: the template is remembered until it is published or discarded.
  virtual std::expected<CandidatePositions, PaddingError> take_compatible(
      const ledger::State& chain, std::size_t count, bool unpublished,
      const CandidatePositions& chosen) = 0;
  virtual std::expected<void, PaddingError> reserve_private_padding(
      const CandidatePositions& deferred) = 0;
  // What a template on top of a block that is still being stored would take. Nothing changes.
  // `bytes` are those that are left for it.
  virtual std::optional<CandidatePositions> preview_positions(const ledger::ChainPreview& chain,
                                                              std::size_t count,
                                                              const CandidatePositions& chosen,
                                                              std::uint64_t& bytes) const = 0;
  virtual void discard_unpublished_template() = 0;

  virtual Result<> insert_checked(const ledger::State& chain, ReadyPosition padding,
                                  const proofs::BlockVerifier& verifier) = 0;
  // One whose proof was verified already, beside the owner lock.
  virtual Result<> insert_verified(const ledger::State& chain, ReadyPosition padding) = 0;

  // The chain has moved on.
  virtual void prune(const ledger::State& chain) = 0;
  // It has changed to another branch.
  virtual void clear() = 0;
};

}  // namespace korvane::block_building
