#include "desktop/updates/install/backup.hpp"

#include <fcntl.h>

#include <algorithm>

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/files/paths.hpp"

namespace korvane::updates {

namespace {

constexpr system::FileRules PRIVATE_FOLDER{system::Access::exact, true, true};

Error failed() { return {"backup_failed", {}}; }

template <class T, class E>
Result<T> need(std::expected<T, E> result) {
  return or_error(std::move(result), failed());
}
Result<> require(bool condition) {
  if (!condition) return std::unexpected(failed());
  return {};
}

// What can be made again. Some of it has gigabytes, and the chain's part may just be written to.
bool is_cache(std::string_view name) {
  constexpr std::string_view WHOLE[] = {"receipts", "receipt-cache", "public-receipts-v1",
                                        "sync-timing.jsonl", "WebKitCache"};
  // Records of a wallet stand behind its name, as in "wallet.scan-cursor".
  const std::string_view record = name.substr(name.find('.') + 1);
  return std::ranges::find(WHOLE, name) != std::end(WHOLE) || record.starts_with("scan-") ||
         record.starts_with("migration-");
}

// Up to its end. Gives the size.
Result<std::uint64_t> read_file(int file, const std::function<Result<>(ByteView)>& take) {
  Bytes buffer(1 << 20);
  for (std::uint64_t size = 0;;) {
    const auto count = KORVANE_TRY(need(system::read_at(file, size, buffer)));
    if (count == 0) return size;
    KORVANE_TRY(take(ByteView(buffer).first(count)));
    size += count;
  }
}

Result<> copy_content(const Path& from, const Path& to) {
  const auto source = KORVANE_TRY(need(system::open_path(from, O_RDONLY | O_NOFOLLOW)));
  const auto facts = KORVANE_TRY(need(system::facts_of(source.number())));
  const system::Descriptor copy(
      ::open(to.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  KORVANE_TRY(require(static_cast<bool>(copy)));
  crypto::Sha256 written, read;
  const auto size = KORVANE_TRY(read_file(source.number(), [&](ByteView part) {
    written.update(part);
    return need(system::write_all(copy.number(), part));
  }));
  KORVANE_TRY(require(size == facts.size));
  KORVANE_TRY(need(system::flush(copy.number())));
  KORVANE_TRY(read_file(copy.number(), [&](ByteView part) -> Result<> {
    read.update(part);
    return {};
  }));
  return require(written.finish() == read.finish());
}

Result<> flush_folder(const Path& folder) {
  const auto open = KORVANE_TRY(need(system::PrivateDirectory::open(folder, PRIVATE_FOLDER)));
  return need(open.flush());
}

// What does not exist is left out.
Result<> copy_tree(const Path& from, const Path& to) {
  std::error_code failure;
  const auto type = std::filesystem::symlink_status(from, failure).type();
  if (type == std::filesystem::file_type::not_found) return {};
  if (type == std::filesystem::file_type::regular) return copy_content(from, to);
  KORVANE_TRY(require(type == std::filesystem::file_type::directory));
  KORVANE_TRY(need(system::PrivateDirectory::create(to, PRIVATE_FOLDER)));
  for (std::filesystem::directory_iterator entry(from, failure), end; !failure && entry != end;
       entry.increment(failure)) {
    const std::string name = entry->path().filename();
    if (!is_cache(name)) KORVANE_TRY(copy_tree(entry->path(), to / name));
  }
  KORVANE_TRY(require(!failure));
  return flush_folder(to);
}

Result<> copy_mining_preferences(const Path& node, const Path& to) {
  const auto open = system::PrivateDirectory::open(node, PRIVATE_FOLDER);
  if (!open && open.error().missing()) return {};
  KORVANE_TRY(require(open.has_value()));
  KORVANE_TRY(need(system::PrivateDirectory::create(to, PRIVATE_FOLDER)));
  KORVANE_TRY(copy_tree(node / "mining-preferences.json", to / "mining-preferences.json"));
  return flush_folder(to);
}

}  // namespace

Result<> back_up(const BackupSources& sources, const std::string& nonce) {
  const Path root = sources.data / "desktop-update-backups";
  const auto backups = KORVANE_TRY(need(system::PrivateDirectory::create(root, PRIVATE_FOLDER)));
  constexpr const char* UNFINISHED = ".tmpbackup";
  const Path unfinished = root / UNFINISHED;
  std::error_code failure;
  std::filesystem::remove_all(unfinished, failure);  // left by a killed process
  const auto copied = [&]() -> Result<> {
    KORVANE_TRY(need(system::PrivateDirectory::create(unfinished, PRIVATE_FOLDER)));
    for (const char* name : {"public-wallets", "isolated-wallets", "miner-network.json",
                             "miner-fixed-peers.json", "vault-labels"}) {
      KORVANE_TRY(copy_tree(sources.data / name, unfinished / name));
    }
    if (sources.node) KORVANE_TRY(copy_mining_preferences(*sources.node, unfinished / "miner"));
    KORVANE_TRY(copy_tree(sources.data / "web-view", unfinished / "WebKit-WebsiteData"));
    KORVANE_TRY(flush_folder(unfinished));
    KORVANE_TRY(need(backups.rename_to_new(UNFINISHED, nonce)));
    return need(backups.flush());
  }();
  if (!copied) std::filesystem::remove_all(unfinished, failure);
  return copied;
}

}  // namespace korvane::updates
