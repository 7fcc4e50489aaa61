#pragma once

#include <map>

#include "foundation/concurrency/limits/budget_diagnostic.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "node/publication/export_directory/checkpoint_records.hpp"
#include "node/publication/export_directory/public_export.hpp"

namespace korvane::publication {

// Tells a file from every other one and from its own later content.
struct FileStamp {
  system::FileId id;
  std::uint32_t mode = 0;
  std::uint64_t size = 0;
  std::int64_t modified = 0, changed = 0;  // nanoseconds since 1970

  // Nothing if there is no such file.
  static std::optional<FileStamp> of(const system::PrivateDirectory& directory,
                                     const std::string& name);

  bool operator==(const FileStamp&) const = default;
};

// The files of a publication as they were when all of them were checked. Asking costs next to
// nothing, however large they are.
struct RetainedPublicationPin {
  Bytes cursor;
  std::map<std::string, FileStamp> files;

  bool matches(const PublicExport& export_directory) const;
};

// A state in a file, and its hash.
struct SavedCheckpoint {
  CandidateParts parts;
  Id snapshot_digest;
};
struct SavedPublication {
  SavedCheckpoint checkpoint;
  ledger::Certificate certificate;
  std::uint64_t published_at = 0;
};

// Reads what an earlier run, or this one, has left of checkpoints. Every file must keep still
// meanwhile. Snapshots are never held in memory. For a thread beside that of the export directory.
class RetainedReader {
 public:
  static budget_diagnostic::Result<RetainedReader> create(const PublicExport& files,
                                                          const Budget& budget);

  // For small files.
  Result<std::optional<Bytes>> read_optional(const std::string& name, std::uint64_t most);

  // What a cursor leads to.
  Result<SavedPublication> read_publication(ByteView cursor, const PreparationBounds& bounds);
  // The votes that were given or taken for this statement, by slot.
  Result<std::vector<ledger::Vote>> votes(const ledger::Statement& statement);
  Result<std::optional<SavedCheckpoint>> candidate(std::uint64_t roster_sequence,
                                                   std::uint64_t height,
                                                   const PreparationBounds& bounds);

  // Of the publication that was read with this cursor. `height` is that of its anchor.
  Result<RetainedPublicationPin> pin_publication(ByteView cursor, std::uint64_t height);
  // Names everything that was read, and what was missing.
  Id material_identity() const { return material_.finish(); }

 private:
  RetainedReader(const PublicExport& files, Budget::Reservation reservation);

  Result<std::shared_ptr<const system::PrivateFile>> open(const std::string& name,
                                                          std::uint64_t most);
  // The file was read and has this hash.
  Result<> observe(const std::string& name, const system::PrivateFile& file, const Id& digest);
  Result<Bytes> read_dependency(const std::string& name, std::uint64_t most);

  std::shared_ptr<const system::PrivateDirectory> directory_;
  ImmutableContext context_;
  Budget::Reservation reservation_;
  crypto::Hasher material_;
  std::map<std::string, FileStamp> stamps_;  // of files that are open or were read
};

}  // namespace korvane::publication
