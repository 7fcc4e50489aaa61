#pragma once

#include <map>
#include <variant>

#include "chain/ledger/blocks/fee_sidecar.hpp"
#include "chain/ledger/execution/chain_delta.hpp"
#include "node/block_building/mempool/transaction_keys.hpp"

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

// Nobody can take the transaction.
enum class InvalidReason : std::uint8_t {
  envelope,
  missing_sidecar,
  sidecar,
  snapshot,
  duplicate,
  canonical_conflict,  // with the chain, or with itself
  pending_conflict,
  proof,
};
// This node cannot take it now.
enum class ResourceReason : std::uint8_t {
  configuration,
  global_budget,
  peer_budget,
  verifier,
  selection,
};
using AdmissionError = std::variant<InvalidReason, ResourceReason>;
std::string text(const AdmissionError& error);  // for example "Invalid(Duplicate)"

template <class T>
using AdmissionResult = std::expected<T, AdmissionError>;

// Bytes are those of the envelopes, and some more for each transaction.
struct AdmissionLimits {
  std::uint64_t max_bytes = 68'157'440;
  std::uint64_t max_entries = 128;
  // Of one source.
  std::uint64_t max_peer_bytes = 8'388'608;
  std::uint64_t max_peer_entries = 16;
  std::uint64_t max_peers = 128;  // with transactions here
  // With one fee commitment, of which each block takes one: more of them could fill the mempool for
  // as many blocks, and cost next to nothing.
  static constexpr std::size_t MOST_TWINS = 4;

  bool allowed() const;
};

// Payments that are in no block yet. Used under the owner lock.
//
// Whoever pays most comes first into a block. Nothing that waits here ever makes room for something
// else: a transaction stays until the chain cannot take it any more.
//
// A packet is what peers exchange of one, numbers little-endian: length of the envelope, u32; the
// envelope; its fee sidecar.
class Mempool {
 public:
  static AdmissionResult<Mempool> with_limits(const Id& network_id, const AdmissionLimits& limits);

  // Whoever is refused has changed nothing. `source` has handed it over. Gives the statement id.
  AdmissionResult<Id> submit_encoded(const ledger::State& chain, const Id& source,
                                     ByteView envelope, std::optional<ByteView> sidecar,
                                     AdmissionVerifier& verifier);
  // Whether the limits would let in the longest one.
  bool has_room(const Id& source) const;

  std::size_t size() const { return entries_.size(); }
  std::vector<Id> ids() const;  // rising
  bool contains(const Id& statement_id) const { return entries_.contains(statement_id); }
  Result<std::optional<Bytes>> packet(const Id& statement_id) const;

  // The best ones for the next block, by rank: the higher fee, then the smaller id. Always the same
  // of an unchanged mempool. Of those with one fee commitment a settlement can take only one: the
  // first that came. The others wait.
  AdmissionResult<std::vector<Id>> selected_ids(const ledger::State& chain, std::size_t count);
  CandidatePositions positions(std::span<const Id> statement_ids) const;  // copies
  // The same on top of a block that is still being stored. `bytes` are those that are left for a
  // template; nothing if they are not enough.
  struct Preview {
    std::vector<Id> statement_ids;
    CandidatePositions positions;
  };
  std::optional<Preview> preview_positions(const ledger::ChainPreview& chain, std::size_t count,
                                           std::uint64_t& bytes) const;
  // Rises with each transaction that goes.
  std::uint64_t selection_generation() const { return selection_generation_; }

  // Removes what the chain cannot take any more. Gives their number.
  AdmissionResult<std::size_t> prune(const ledger::State& chain);
  bool remove(const Id& statement_id);

 private:
  struct Entry {
    ledger::Transaction transaction;
    ledger::Sidecar opening;
    Id source;
    TransactionKeys keys;
    std::uint64_t cost = 0;
    std::uint64_t arrival = 0;  // rises
  };
  struct PeerUsage {
    std::uint64_t bytes = 0;
    std::uint64_t entries = 0;
  };
  using Entries = std::map<Id, Entry>;

  Mempool(const Id& network_id, const AdmissionLimits& limits)
      : network_id_(network_id), limits_(limits) {}

  std::optional<ResourceReason> lacking_room(const Id& source, std::uint64_t cost) const;
  AdmissionResult<TransactionKeys> check_conflicts(const ledger::State& chain,
                                                   const Id& statement_id,
                                                   const ledger::EncodedDigest& fee_commitment,
                                                   const proofs::PublicTransaction& shown) const;
  // The first `count` by rank of those that pass.
  std::vector<const Entries::value_type*> ranked(
      std::size_t count, const std::function<bool(const Entry&)>& passes) const;
  static ReadyPosition position_of(const Entry& entry);

  Id network_id_;
  AdmissionLimits limits_;
  Entries entries_;
  SelectionKeys pending_;
  std::map<Id, PeerUsage> peers_;  // only those with entries
  std::uint64_t total_bytes_ = 0;
  std::uint64_t arrivals_ = 0;
  std::uint64_t selection_generation_ = 0;
};

}  // namespace korvane::block_building
