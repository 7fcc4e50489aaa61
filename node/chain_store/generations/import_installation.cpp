#include "foundation/system/files/private_file.hpp"
#include "foundation/system/log/operator_line.hpp"
#include "node/chain_store/generations/checkpoint_import.hpp"
#include "node/chain_store/generations/import_marker.hpp"
#include "node/chain_store/generations/selection.hpp"
#include "node/chain_store/store/bulk_write.hpp"

// Stores a verified import in a file of another name. Only the last step, which renames this file,
// makes it the chain.
namespace korvane::chain_store::generations {

using ledger::Header;

namespace {

Result<> check_may_install(const Deadline& deadline) {
  return or_text(deadline.check(), "checkpoint import installation canceled");
}

Result<system::PrivateDirectory> open_directory(const Path& directory) {
  constexpr std::string_view REFUSED =
      "checkpoint import requires an owner-only canonical directory";
  if (!directory.is_absolute()) return fail(std::string(REFUSED));
  return or_text(
      system::PrivateDirectory::open_without_links(directory, {.access = system::Access::exact}),
      std::string(REFUSED));
}

Result<> check_genesis(const system::PrivateDirectory& directory, const ledger::Genesis& genesis) {
  constexpr std::string_view UNREAD = "import target genesis read failed";
  const auto file = KORVANE_TRY(
      or_text(system::PrivateFile::open(directory, "genesis.bin", {}), std::string(UNREAD)));
  const Bytes bytes =
      KORVANE_TRY(or_text(file.read_all(ledger::Genesis::MOST_FILE_BYTES), std::string(UNREAD)));
  if (equal(bytes, genesis.encode())) return {};
  return fail("import target genesis differs from verified genesis");
}

}  // namespace

Result<Id> VerifiedImport::store_blocks(BulkWrite& write, Source& source,
                                        const Deadline& deadline) const {
  Id receipts;
  for (std::uint64_t height = 1; height <= headers_.size(); ++height) {
    KORVANE_TRY(check_may_install(deadline));
    const Entry& entry = entries_[height - 1];
    const Header& header = headers_[height - 1];
    const auto same = [&entry](const Bytes& bytes) {
      return bytes.size() == entry.length && crypto::blake3(bytes) == entry.digest;
    };
    const auto row = KORVANE_TRY(compact_record(header, entry.body_length));
    KORVANE_TRY(write.put(INDEX, height, {row}));
    if (height <= checkpoint()) {
      const Bytes receipt = KORVANE_TRY(source.receipt(height, entry.length));
      if (!same(receipt)) return fail("verified import receipt changed before installation");
      KORVANE_TRY(write.put(PERMANENT_RECEIPTS, height, {receipt}));
      KORVANE_TRY(write.put(PERMANENT_RECEIPT_IDS, height, {entry.digest}));
      receipts = receipt_hash(receipts, height, entry.digest);
    } else {
      const Bytes body = KORVANE_TRY(source.body(height, entry.length));
      if (!same(body)) return fail("verified import tail changed before installation");
      KORVANE_TRY(write.put(BLOCKS, height, {ByteView(row).first(Header::BYTES), body}));
    }
  }
  return receipts;
}

// Stores the rows of the checkpoint's state first, because its archived state consists of the first
// rows of both tables.
Result<RowHashes> VerifiedImport::store_rows(BulkWrite& write) const {
  RowHashes hashes;
  const ledger::CommitmentSet& notes = engine_.state().chain.notes();
  std::vector<ledger::EncodedDigest> rows(notes.size());
  notes.copy(0, rows);
  hashes.leaves = KORVANE_TRY(write.append(COMMITTED_LEAVES, 0, rows, Id()));
  rows.resize(anchor_nullifiers_.count());
  anchor_nullifiers_.write_sorted(rows);
  hashes.spends = KORVANE_TRY(write.append(COMMITTED_SPENDS, 0, rows, Id()));
  hashes.spends =
      KORVANE_TRY(write.append(COMMITTED_SPENDS, rows.size(), tail_nullifiers_, hashes.spends));
  return hashes;
}

Result<std::optional<Store>> VerifiedImport::install(const Path& directory, Source& source,
                                                     const Deadline& deadline) && {
  KORVANE_TRY(check_may_install(deadline));
  const ledger::Genesis genesis = engine_.genesis();
  const auto folder = KORVANE_TRY(open_directory(directory));
  KORVANE_TRY(or_text(check_free(directory, genesis),
                      "checkpoint import will not replace an existing database"));
  KORVANE_TRY(check_genesis(folder, genesis));
  auto identity =
      KORVANE_TRY(or_text(identity::NativeIdentity::load(directory, genesis.peer_binding()),
                          "import target requires its separately prepared existing identity"));
  KORVANE_TRY(check_may_install(deadline));
  auto control = KORVANE_TRY(begin_start(directory, genesis));
  Store store =
      KORVANE_TRY(Store::create(import_file(directory), genesis, *pool_, engine_.limits()));

  BulkWrite write = KORVANE_TRY(BulkWrite::begin(store, "import candidate durable commit failed"));
  const Header& newest = headers_.back();
  ImportMarker marker{
      .height = checkpoint(),
      .checkpoint_id = certificate_.statement.anchor_block_id,
      .artifacts = {crypto::blake3(certificate_bytes_), crypto::blake3(witness_bytes_)},
      .snapshot = snapshot_};
  marker.receipts = KORVANE_TRY(store_blocks(write, source, deadline));
  const RowHashes rows = KORVANE_TRY(store_rows(write));
  KORVANE_TRY(write.put(IMPORT_ARTIFACTS, ImportMarker::ARTIFACTS[0], {certificate_bytes_}));
  KORVANE_TRY(write.put(IMPORT_ARTIFACTS, ImportMarker::ARTIFACTS[1], {witness_bytes_}));
  for (const auto& [height, anchor] : anchors_) {
    KORVANE_TRY(write.put(ANCHOR_STATES, height, {anchor}));
  }
  KORVANE_TRY(write.put(META, ImportMarker::KEY, {marker.encode()}));
  const HeadRecord head{newest.height, engine_.tip_id(), newest.execution_commitment};
  KORVANE_TRY(write.put(META, "head", {head.encode()}));
  KORVANE_TRY(check_may_install(deadline));
  KORVANE_TRY(write.finish());
  store.adopt(std::move(engine_), rows, marker.imported());
  KORVANE_TRY(store.enable_authenticated_restart(std::move(identity)));

  const auto unconfirmed = [](const Error& error) -> Result<std::optional<Store>> {
    system::operator_line("Imported chain not confirmed: " + explained(error));
    return std::nullopt;
  };
  const Path file = Generation().path(directory);
  const auto renamed = or_text(database::rename_database(import_file(directory), file),
                               "import canonical admission failed without replacing existing data");
  if (!renamed) {
    std::error_code error;
    if (std::filesystem::exists(file, error)) return unconfirmed(renamed.error());
    return std::unexpected(renamed.error());
  }
  if (control) {
    const auto selected = control->select_first(store, certificate_);
    if (!selected) return unconfirmed(selected.error());
  }
  store.generation() = std::move(control);
  return store;
}

}  // namespace korvane::chain_store::generations
