#pragma once

#include <optional>

#include "chain/ledger/execution/chain_delta.hpp"
#include "chain/proofs/proving/block_verifier.hpp"
#include "node/block_building/templates/position.hpp"

namespace korvane::block_building {

// What a check of a waiting transaction says.
enum class Admission : std::uint8_t {
  invalid = 0,
  late = 1,  // no time is left for this
  valid = 2,
};

// Checks proofs of waiting transactions for the mempool.
class AdmissionVerifier {
 public:
  virtual ~AdmissionVerifier() = default;

  virtual Admission verify(const proofs::TransactionProof& transaction) = 0;
  // Asked last, before anything is changed.
  virtual Admission check_commit() = 0;
};

// Public transactions that are in no block yet. Used under the owner lock.
//
// A packet is what peers exchange of one, numbers little-endian: length of the envelope, u32; the
// envelope; its fee sidecar.
class Mempool {
 public:
  virtual ~Mempool() = default;

  virtual bool contains(const Id& statement_id) const = 0;
  virtual Result<std::optional<Bytes>> packet(const Id& statement_id) const = 0;
  // False: refused, and nothing has changed.
  virtual bool submit_encoded(const ledger::State& chain, const Id& source, ByteView envelope,
                              ByteView sidecar, AdmissionVerifier& verifier) = 0;

  // The best ones for the next block, by rank: always the same of an unchanged mempool. Nothing: it
  // cannot tell.
  virtual std::optional<std::vector<Id>> selected_ids(const ledger::State& chain,
                                                      std::size_t count) = 0;
  virtual CandidatePositions positions(std::span<const Id> statement_ids) const = 0;
  // The same on top of a block that is still being stored. `bytes` are those that are left for a
  // template.
  virtual std::optional<CandidatePositions> preview_positions(const ledger::ChainPreview& chain,
                                                              std::size_t count,
                                                              std::uint64_t& bytes) const = 0;

  // The chain has moved on.
  virtual void prune(const ledger::State& chain) = 0;
  // It has changed to another branch.
  virtual void clear() = 0;
};

}  // namespace korvane::block_building
