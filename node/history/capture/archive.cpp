#include "node/history/capture/archive.hpp"

#include <sys/stat.h>
#include <unistd.h>

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/system/files/private_file.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::history {

namespace {

constexpr std::uint64_t MOST_INVENTORY_BYTES = 4'194'304;
constexpr std::uint64_t MOST_CLOSED_BYTES = 65'536;

HistoryResult<Bytes> read_file(const system::PrivateDirectory& folder, std::string_view name,
                               std::uint64_t most, const system::FileRules& rules) {
  const auto file = KORVANE_TRY(
      or_error(system::PrivateFile::open(folder, name, rules), Error::body_unavailable));
  if (file.facts().size == 0 || file.facts().size > most) return refuse(Error::body_unavailable);
  Bytes bytes = KORVANE_TRY(or_error(file.read_all(most), Error::body_unavailable));
  // Fails if the file has grown or shrunk since it was opened.
  if (bytes.size() != file.facts().size) return refuse(Error::capture_failed);
  return bytes;
}

HistoryResult<JsonValue> read_json(const system::PrivateDirectory& folder, std::string_view name,
                                   std::uint64_t most) {
  const system::FileRules rules{system::Access::closed, false, false};
  const Bytes text = KORVANE_TRY(read_file(folder, name, most, rules));
  return or_error(parse_json(text, most), Error::context_mismatch);
}

}  // namespace

HistoryResult<Pin::Identity> Pin::identify(const std::string& path) {
  struct stat raw{};
  if (lstat(path.c_str(), &raw) != 0 || raw.st_mode != (S_IFREG | 0600) ||
      raw.st_uid != geteuid() || raw.st_nlink != 1) {
    return refuse(Error::body_unavailable);
  }
  return Identity{raw.st_mtim.tv_sec,
                  raw.st_mtim.tv_nsec,
                  raw.st_ctim.tv_sec,
                  raw.st_ctim.tv_nsec,
                  raw.st_dev,
                  raw.st_ino,
                  static_cast<std::uint64_t>(raw.st_size)};
}

HistoryResult<> Pin::check() const {
  const Identity now = KORVANE_TRY(identify(path));
  if (now != identity) return refuse(Error::capture_failed);
  return {};
}

FileArchive::FileArchive(std::string path, system::PrivateDirectory folder, Inventory inventory,
                         const Closed& closed)
    : path_(std::move(path)),
      folder_(std::move(folder)),
      inventory_(std::move(inventory)),
      closed_(closed),
      pins_(inventory_.objects.size()) {}

HistoryResult<FileArchive> FileArchive::open(const std::filesystem::path& session,
                                             const Id& capture_id, const Request& expected) {
  std::string path = session / "captures" / to_hex(capture_id);
  auto opened = system::PrivateDirectory::open(path, {system::Access::exact});
  if (!opened) {
    return refuse(opened.error().missing() ? Error::body_unavailable : Error::context_mismatch);
  }
  auto folder = *std::move(opened);
  const JsonValue inventory_json =
      KORVANE_TRY(read_json(folder, "inventory.json", MOST_INVENTORY_BYTES));
  Inventory inventory =
      KORVANE_TRY(or_error(read_inventory(inventory_json), Error::context_mismatch));
  const JsonValue closed_json = KORVANE_TRY(read_json(folder, "closed.json", MOST_CLOSED_BYTES));
  const Closed closed = KORVANE_TRY(or_error(read_closed(closed_json), Error::context_mismatch));
  if (inventory.capture_id != capture_id || inventory.request != expected ||
      inventory_digest(inventory) != inventory.digest || inventory.objects.size() > MOST_OBJECTS) {
    return refuse(Error::context_mismatch);
  }
  return FileArchive(std::move(path), std::move(folder), std::move(inventory), closed);
}

HistoryResult<Bytes> FileArchive::original(std::uint64_t object, std::uint64_t most) {
  if (object >= pins_.size()) return refuse(Error::body_unavailable);
  const Object& expected = inventory_.objects[object];
  if (expected.bytes > most) return refuse(Error::capacity_exceeded);
  const std::string name = "object-" + std::to_string(object);
  Pin pin{path_ + "/" + name, {}};
  pin.identity = KORVANE_TRY(Pin::identify(pin.path));
  if (pin.identity.size != expected.bytes) return refuse(Error::body_unavailable);
  if (pins_[object]) KORVANE_TRY(pins_[object]->check());

  Bytes bytes = KORVANE_TRY(read_file(folder_, name, expected.bytes, system::PRIVATE_FILE));
  KORVANE_TRY(pin.check());
  if (bytes.size() != expected.bytes || crypto::sha256(bytes) != expected.sha256) {
    return refuse(Error::capture_failed);
  }
  pins_[object] = std::make_shared<const Pin>(std::move(pin));
  return bytes;
}

HistoryResult<Pins> FileArchive::seal() const {
  for (const auto& pin : pins_) {
    if (!pin) return refuse(Error::body_unavailable);
    KORVANE_TRY(pin->check());
  }
  return pins_;
}

}  // namespace korvane::history
