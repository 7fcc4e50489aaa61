#include "desktop/safes/session/fixed_payload.hpp"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "desktop/safes/session/uuid.hpp"
#include "foundation/values/bytes/utf8.hpp"

namespace korvane::safes {
namespace {

using crypto::safe_operation_failed;

std::unexpected<CommandError> refuse(std::string text) {
  return std::unexpected(safe_operation_failed(std::move(text)));
}
std::unexpected<CommandError> refuse(SafeError error) {
  return std::unexpected(safe_operation_failed(error));
}
std::unexpected<CommandError> refuse_with_number(int number) {
  return std::unexpected(safe_operation_failed(std::error_code(number, std::generic_category())));
}

EntryInfo info_of(const FixedEntry& entry) {
  EntryInfo info{uuid_text(entry.id), std::nullopt, entry.name, entry.folder, entry.size};
  if (entry.parent != ItemId()) info.parent = uuid_text(entry.parent);
  return info;
}

}  // namespace

CommandResult<std::vector<EntryInfo>> FixedPayload::entries() const {
  const auto entries = safe_.entries();
  if (!entries) return refuse(entries.error());
  std::vector<EntryInfo> infos;
  infos.reserve(entries->size());
  for (const FixedEntry& entry : *entries) infos.push_back(info_of(entry));
  return infos;
}

CommandResult<EntryInfo> FixedPayload::create_directory(const std::string&,
                                                        const std::optional<std::string>&) {
  return refuse("Fixed-size safes support root files only.");
}

CommandResult<std::string> FixedPayload::put_file(const Path& source, bool decoy) {
  std::string name = last_name(source);
  if (name.empty() || !is_utf8(bytes_of(name)) || !system_path(source)) {
    return refuse("Choose a file with a valid name.");
  }
  // Looked at before it is opened: opening a device may already do something.
  struct stat raw{};
  if (stat(source.c_str(), &raw) != 0) return refuse_with_number(errno);
  if (!S_ISREG(raw.st_mode)) return refuse("Choose a regular file.");
  const system::Descriptor file(::open(source.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!file) return refuse_with_number(errno);
  const auto facts = system::facts_of(file.number());
  if (!facts) return refuse_with_number(facts.error().number);
  if (facts->kind != system::FileKind::file) return refuse("Choose a regular file.");
  const auto stored = safe_.put_file(decoy, name, facts->size, file);
  if (!stored) return refuse(stored.error());
  return name;
}

CommandResult<EntryInfo> FixedPayload::import(const Path& source,
                                              const std::optional<std::string>& parent) {
  if (parent || read_only()) return refuse("Choose the root folder.");
  const std::string name = KORVANE_TRY(put_file(source, false));
  const auto all = KORVANE_TRY(entries());
  const auto stored = std::ranges::find_if(
      all, [&](const EntryInfo& entry) { return !entry.parent && entry.name == name; });
  if (stored == all.end()) return refuse("Imported file was not found.");
  return *stored;
}

CommandResult<> FixedPayload::update_decoy(const Path& source) {
  if (!can_manage_decoy()) return refuse("Open a writable fixed-size safe.");
  KORVANE_TRY(put_file(source, true));
  return {};
}

CommandResult<> FixedPayload::export_(const std::string& entry, const Path& folder,
                                      const Path& destination) const {
  const auto id = uuid_from_text(entry);
  if (!id) return refuse(SafeError::invalid_name);
  const auto exported = safe_.export_file(*id, folder, destination);
  if (!exported) return refuse(exported.error());
  return {};
}

}  // namespace korvane::safes
