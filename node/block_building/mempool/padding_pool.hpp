#pragma once

#include <map>

#include "chain/ledger/execution/chain_delta.hpp"
#include "node/block_building/mempool/transaction_keys.hpp"

namespace korvane::block_building {

// Why there is not enough padding for a template.
enum class PaddingError : std::uint8_t {
  shortfall_limit,
  network_mismatch,
  insufficient,
  reservations_exhausted,
  private_template_still_owned,
};

// Padding whose proof is known to be good, and what it was checked with.
class VerifiedPadding {
 public:
  // `anchor_root` is that of the block that the padding names.
  static Result<VerifiedPadding> verify(ReadyPosition padding, const Id& network_id,
                                        const ledger::EncodedDigest& anchor_root,
                                        const proofs::BlockVerifier& verifier);

 private:
  friend class PaddingPool;
  VerifiedPadding() = default;

  ReadyPosition padding_;
  Id network_id_;
  ledger::EncodedDigest anchor_root_;
};

// Padding that this node has proved in advance, for the places of its own blocks that payments
// leave empty. Used under the owner lock.
//
// What a template takes is gone from the queue, but its keys stay reserved: until the chain has
// spent it, or until the template is given up. There is one such template at a time.
class PaddingPool {
 public:
  static constexpr std::uint64_t MOST_BYTES = 68'157'440;
  static constexpr std::size_t MOST_ENTRIES = 128;
  static constexpr std::uint64_t ENTRY_BYTES = 660'590;  // what one may take

  explicit PaddingPool(const Id& network_id) : network_id_(network_id) {}

  std::uint64_t bytes() const { return total_bytes_; }
  std::size_t entries() const { return entries_.size(); }
  std::size_t room() const;  // for how many more

  // Verifies the proof too.
  Result<> insert_checked(const ledger::State& chain, ReadyPosition padding,
                          const proofs::BlockVerifier& verifier);
  // One whose proof was verified beside the owner lock.
  Result<> insert_verified(const ledger::State& chain, VerifiedPadding padding);

  // Removes what the chain cannot take any more. Gives their number.
  Result<std::size_t> prune(const ledger::State& chain);

  // `chosen` are those of the same template: nothing may spend or make the same notes.
  std::size_t compatible_count(const SelectionKeys& chosen) const;
  // Takes padding for the template, by rising id.
  std::expected<CandidatePositions, PaddingError> take_compatible(const ledger::State& chain,
                                                                  std::size_t count,
                                                                  const SelectionKeys& chosen);
  // More for the same template that is not proved yet.
  Result<> reserve_private_padding(std::span<const PreparedPadding> padding);

  // What a template on top of a block that is still being stored would take. Nothing changes.
  // `bytes` are those that are left for it; nothing if they are not enough.
  struct Preview {
    std::vector<Id> statement_ids;  // rising
    CandidatePositions positions;
  };
  std::optional<Preview> preview_positions(const ledger::ChainPreview& chain, std::size_t count,
                                           const SelectionKeys& chosen, std::uint64_t& bytes) const;
  // Takes what such a preview has shown. False, and nothing is taken, if it is not all there.
  bool reserve_preview(const ledger::State& chain, std::span<const Id> statement_ids);

  // The padding of the template, in the order in which it was taken.
  const std::vector<Id>& unpublished() const { return unpublished_; }
  // Whether the template with this padding still stands.
  bool private_template_is_valid(const ledger::State& chain,
                                 std::span<const Id> statement_ids) const;
  // The template is given up; its padding is lost.
  void discard_unpublished_template();
  // It has become a block: its padding stays reserved until the chain has spent it.
  void publish_template() { unpublished_.clear(); }

 private:
  struct Reserved {
    ReadyPosition padding;
    TransactionKeys keys;
    std::uint64_t bytes() const;
  };
  using Entries = std::map<Id, Reserved>;

  // Whether there is room for it and nothing else has its keys.
  Result<> check_room(const Id& statement_id, const TransactionKeys& keys,
                      std::uint64_t bytes) const;
  void store(const Id& statement_id, ReadyPosition padding, const TransactionKeys& keys);
  ReadyPosition remove(Entries::iterator entry);
  ReadyPosition consume(Entries::iterator entry);  // for the template

  Id network_id_;
  Entries entries_;
  SelectionKeys keys_;                      // of all entries
  std::map<Id, TransactionKeys> consumed_;  // what templates have taken
  std::vector<Id> unpublished_;
  std::uint64_t total_bytes_ = 0;
};

}  // namespace korvane::block_building
