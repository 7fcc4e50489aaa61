#include "node/chain_store/store/bulk_write.hpp"

namespace korvane::chain_store {

Result<BulkWrite> BulkWrite::begin(Store& store, std::string_view failed) {
  std::string text(failed);
  auto write = KORVANE_TRY(or_text(store.write(), text));
  return BulkWrite(store, std::move(write), std::move(text));
}

Result<Id> BulkWrite::append(NumberedRows table, std::uint64_t count,
                             std::span<const ledger::EncodedDigest> rows, Id hash) {
  constexpr std::size_t PART = 1 << 18;
  for (; !rows.empty(); rows = rows.subspan(std::min(PART, rows.size()))) {
    const auto part = rows.first(std::min(PART, rows.size()));
    hash = KORVANE_TRY(append_rows(write_, table, count, part, hash, failed_));
    count += part.size();
    bytes_ += part.size_bytes();
    KORVANE_TRY(commit_if_long());
  }
  return hash;
}

Result<RowHashes> BulkWrite::append_state(const ledger::CommitmentSet& notes,
                                          std::span<const ledger::EncodedDigest> nullifiers) {
  RowHashes hashes;
  std::vector<ledger::EncodedDigest> rows(notes.size());
  notes.copy(0, rows);
  hashes.leaves = KORVANE_TRY(append(COMMITTED_LEAVES, 0, rows, Id()));
  hashes.spends = KORVANE_TRY(append(COMMITTED_SPENDS, 0, nullifiers, Id()));
  return hashes;
}

Result<> BulkWrite::commit_if_long() {
  if (bytes_ < MOST_BYTES) return {};
  KORVANE_TRY(finish());
  write_ = KORVANE_TRY(or_text(store_->write(), failed_));
  bytes_ = 0;
  return {};
}

}  // namespace korvane::chain_store
