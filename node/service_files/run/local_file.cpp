#include "node/service_files/run/local_file.hpp"

#include <fcntl.h>

#include "foundation/system/files/paths.hpp"
#include "foundation/values/numbers/arithmetic.hpp"
#include "node/service_files/run/data_directory.hpp"

namespace korvane::service_files {

Result<system::Descriptor> open_local_file(const std::string& path, system::Access access,
                                           std::uint64_t most_bytes) {
  const auto well_shaped = [&](const system::FileFacts& facts) {
    return facts.kind == system::FileKind::file && facts.size > 0 && facts.size <= most_bytes;
  };
  const auto with_path = [&path](std::string text) {
    return [&path, text = std::move(text)](const system::FileError& error) {
      return unreachable(text, path, error);
    };
  };
  const auto before =
      KORVANE_TRY(map_error(system::facts_at(path), with_path("local file unavailable")));
  if (!well_shaped(before)) return fail("invalid local file shape", path);
  auto file = KORVANE_TRY(
      map_error(system::open_path(path, O_RDONLY), with_path("local file read unavailable")));
  const auto facts =
      KORVANE_TRY(or_text(system::facts_of(file.number()), "local file metadata unavailable"));
  const auto after =
      KORVANE_TRY(or_text(system::facts_at(path), "local file changed while opening"));
  if (!well_shaped(facts) || facts.id != before.id || facts.id != after.id) {
    return fail("local file changed while opening");
  }
  if (!system::keeps_to(facts, system::FileKind::file, {access, false, false})) {
    return fail("local private file permissions are not private", path);
  }
  return file;
}

Result<Bytes> read_local_file(const std::string& path, system::Access access,
                              std::uint64_t most_bytes, std::string unreadable) {
  const auto file = KORVANE_TRY(open_local_file(path, access, most_bytes));
  const auto facts = KORVANE_TRY(or_text(system::facts_of(file.number()), unreadable));
  if (facts.size > most_bytes) return fail("local file changed while opening");
  Bytes bytes(narrow<std::size_t>(facts.size));
  const auto count =
      KORVANE_TRY(or_text(system::read_at(file.number(), 0, bytes), std::move(unreadable)));
  bytes.resize(count);
  return bytes;
}

}  // namespace korvane::service_files
