#pragma once

#include "node/chain_store/store/store.hpp"

namespace korvane::chain_store {

// Fills a store that nobody uses yet. What is not committed lies in memory, so this commits from
// time to time. Whoever makes the store known does that after the last commit.
class BulkWrite {
 public:
  static constexpr std::uint64_t MOST_BYTES = 256 << 20;

  // `failed` is the text of all that goes wrong with the file.
  static Result<BulkWrite> begin(Store& store, std::string_view failed);

  template <class Key>
  Result<> put(database::Table<Key> table, std::type_identity_t<Key> key,
               std::initializer_list<ByteView> parts) {
    KORVANE_TRY(or_text(write_.put_parts(table, key, parts), failed_));
    for (const ByteView part : parts) bytes_ += part.size();
    return commit_if_long();
  }

  // Note commitments or nullifiers behind the `count` that are there. Gives the hash over all.
  Result<Id> append(NumberedRows table, std::uint64_t count,
                    std::span<const ledger::EncodedDigest> rows, Id hash);

  // All notes and nullifiers of a state, into a store that has none. The nullifiers keep the order
  // in which they came, and with it the states of old blocks, which are made from the first ones.
  Result<RowHashes> append_state(const ledger::CommitmentSet& notes,
                                 std::span<const ledger::EncodedDigest> nullifiers);

  database::WriteTransaction& transaction() { return write_; }
  Result<> finish() { return or_text(write_.commit(), failed_); }

 private:
  BulkWrite(Store& store, database::WriteTransaction write, std::string failed)
      : store_(&store), write_(std::move(write)), failed_(std::move(failed)) {}
  Result<> commit_if_long();

  Store* store_;
  database::WriteTransaction write_;
  std::string failed_;
  std::uint64_t bytes_ = 0;
};

}  // namespace korvane::chain_store
