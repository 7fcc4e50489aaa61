#include "desktop/safes/session/standard_payload.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

namespace korvane::safes {
namespace {

using crypto::safe_operation_failed;

std::unexpected<CommandError> refuse(SafeError error) {
  return std::unexpected(safe_operation_failed(error));
}
std::unexpected<CommandError> refuse(const std::error_code& error) {
  return std::unexpected(safe_operation_failed(error));
}
std::error_code system_error(int number = errno) { return {number, std::generic_category()}; }

EntryInfo info_of(const Entry& entry) {
  EntryInfo info{to_hex(entry.id), std::nullopt, entry.name, entry.is_dir, entry.size};
  if (entry.parent) info.parent = to_hex(*entry.parent);
  return info;
}

CommandResult<EntryInfo> info_or_refusal(const SafeResult<Entry>& entry) {
  if (!entry) return refuse(entry.error());
  return info_of(*entry);
}

// False if there can be no such folder.
bool read_parent(const std::optional<std::string>& text, std::optional<ItemId>& parent) {
  if (!text) return true;
  parent = from_hex<16>(*text);
  return parent.has_value();
}

bool lies_inside(const Path& path, const Path& folder) {
  return std::ranges::mismatch(folder, path).in1 == folder.end();
}

// A file in the safe's folder would pass for a part of the safe.
CommandResult<> check_destination(const Path& folder, const Path& destination) {
  if (!system_path(destination)) return refuse(SafeError::io);
  std::error_code failure;
  const Path safe = std::filesystem::canonical(folder, failure);
  if (failure) return refuse(failure);
  const Path around = destination.has_parent_path() ? destination.parent_path() : ".";
  for (const Path& path : {destination, around}) {
    std::error_code missing;  // then it lies nowhere
    const Path real = std::filesystem::canonical(path, missing);
    if (!missing && lies_inside(real, safe)) {
      return std::unexpected(
          CommandError{"INVALID_DESTINATION", "Choose a destination outside the safe folder."});
    }
  }
  return {};
}

}  // namespace

CommandResult<std::vector<EntryInfo>> StandardPayload::entries() const {
  std::vector<EntryInfo> infos;
  infos.reserve(safe_.entries().size());
  for (const Entry& entry : safe_.entries()) infos.push_back(info_of(entry));
  return infos;
}

CommandResult<EntryInfo> StandardPayload::create_directory(
    const std::string& name, const std::optional<std::string>& parent) {
  std::optional<ItemId> folder;
  if (!read_parent(parent, folder)) return refuse(SafeError::invalid_name);
  return info_or_refusal(safe_.create_directory(name, folder));
}

CommandResult<EntryInfo> StandardPayload::import(const Path& source,
                                                 const std::optional<std::string>& parent) {
  std::optional<ItemId> folder;
  if (!read_parent(parent, folder)) return refuse(SafeError::invalid_name);
  return info_or_refusal(safe_.import(source, folder));
}

CommandResult<> StandardPayload::update_decoy(const Path&) {
  return std::unexpected(safe_operation_failed("Open a writable fixed-size safe."));
}

CommandResult<> StandardPayload::export_(const std::string& entry, const Path& folder,
                                         const Path& destination) const {
  KORVANE_TRY(check_destination(folder, destination));
  const auto id = from_hex<16>(entry);
  if (!id) return refuse(SafeError::invalid_name);
  const auto checked = safe_.read_file(*id, [](ByteView) { return SafeResult<>(); });
  if (!checked) return refuse(checked.error());

  const system::Descriptor file(
      open(destination.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0666));
  if (!file) return refuse(system_error());
  std::optional<system::FileError> outside;  // the destination's own failure, a full disk mostly
  const auto as_io = [&](const system::FileResult<>& result) -> SafeResult<> {
    if (result) return {};
    outside = result.error();
    return std::unexpected(SafeError::io);
  };
  auto written = safe_.read_file(
      *id, [&](ByteView bytes) { return as_io(system::write_all(file.number(), bytes)); });
  if (written) written = as_io(system::flush(file.number()));
  if (written) return {};
  unlink(destination.c_str());
  if (outside) return refuse(system_error(outside->number));
  return refuse(written.error());
}

}  // namespace korvane::safes
