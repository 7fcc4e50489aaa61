#pragma once

#include "foundation/database/database.hpp"
#include "node/chain_store/generations/generation.hpp"

namespace korvane::chain_store {
class PublishedCheckpoint;
class Store;
}  // namespace korvane::chain_store

namespace korvane::chain_store::generations {

// The selection of a folder, in "chain-control.kvdb": one sealed record. It is made before the
// first chain file. So a file without a record marks a start that was not finished, and no file
// beside a chain means that something was lost.
class GenerationControl {
 public:
  // A new file without a selection, or the one that an unfinished start has left.
  static Result<GenerationControl> create(const Path& directory);
  // Nothing selected is no failure here.
  static Result<GenerationControl> open(const Path& directory, const identity::Descriptor& owner);

  // Whether there is such a file at all, and whether it has a selection.
  static bool exists(const Path& directory);
  static Result<bool> has_selection(const Path& directory);

  const std::optional<Record>& selected() const { return record_; }
  const Path& directory() const { return directory_; }
  // False after a commit of which nobody knows whether it was kept. The folder must then be opened
  // again.
  Result<> check_consistent() const;

  // The first generation. An imported one comes with the certificate that it began with.
  Result<> select_first(const Store& store, const std::optional<ledger::Certificate>& checkpoint);
  // A successor that has more work and holds the checkpoint. One for whose branch signers have
  // given a newer certificate, which then comes into force with it, may have less.
  Result<> publish(const Store& current, const Store& candidate, const Generation& generation,
                   const std::optional<ledger::Certificate>& certificate);
  // A newer checkpoint of the selected store. False: it has this one, or a newer one.
  Result<bool> advance_floor(const Store& store, const PublishedCheckpoint& checkpoint);

  // Whether this is the selected store, and holds what the record says.
  Result<> verify(const Store& store) const;

  // Chain files that are not selected. One that is still being read stays until the next time.
  void remove_unselected() const;

 private:
  GenerationControl(Path directory, database::Database database)
      : directory_(std::move(directory)), database_(std::move(database)) {}

  static Result<GenerationControl> open(const Path& directory);
  Result<std::optional<Bytes>> sealed_record() const;
  Result<> verify(const Store& store, const Record& record) const;
  Result<> commit(const Record& next, const Store& owner);

  Path directory_;
  database::Database database_;
  std::optional<Record> record_;
  bool consistent_ = true;
};

}  // namespace korvane::chain_store::generations
