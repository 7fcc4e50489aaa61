#include "node/bootstrap/quarantine/database_directory.hpp"

#include <cstring>

#include "foundation/system/files/private_directory.hpp"

namespace korvane::bootstrap {

using database::Database;
using database::Failure;
using system::FileError;
using system::PrivateDirectory;

namespace {

constexpr std::string_view FILE_NAME = "bootstrap-quarantine.kvdb";
constexpr std::string_view DAMAGED = "bootstrap quarantine damaged or unavailable";

Error refusal(const FileError& error) {
  if (error.number == ELOOP || error.number == ENOTDIR) {
    return {"bootstrap quarantine requires a real directory"};
  }
  if (error.step == system::FileStep::not_private) {
    return {"bootstrap quarantine requires owner-only directory"};
  }
  return {"bootstrap quarantine directory unavailable", std::strerror(error.number)};
}

Result<bool> has_tables(const Database& database) {
  const auto read = KORVANE_TRY(or_text(database.read(), std::string(DAMAGED)));
  const auto tables = KORVANE_TRY(or_text(read.tables(), std::string(DAMAGED)));
  return !tables.empty();
}

}  // namespace

Result<std::optional<Database>> open_database(const Path& directory) {
  const auto checked = PrivateDirectory::open(directory);
  if (!checked && checked.error().missing()) return std::nullopt;
  if (!checked) return std::unexpected(refusal(checked.error()));
  auto opened = Database::open(directory / FILE_NAME);
  if (!opened && opened.error() == Failure::missing) return std::nullopt;
  Database database = KORVANE_TRY(or_text(std::move(opened), std::string(DAMAGED)));
  const bool begun = KORVANE_TRY(has_tables(database));
  if (!begun) return std::nullopt;
  return database;
}

Result<Database> create_database(const Path& directory) {
  KORVANE_TRY(map_error(PrivateDirectory::create(directory), refusal));
  auto created = Database::create(directory / FILE_NAME);
  if (!created && created.error() == Failure::exists)
    created = Database::open(directory / FILE_NAME);
  Database database = KORVANE_TRY(or_text(std::move(created), std::string(DAMAGED)));
  const bool begun = KORVANE_TRY(has_tables(database));
  if (begun) return fail("bootstrap quarantine requires a new directory");
  return database;
}

bool is_damaged(const Path& directory) {
  const auto opened = Database::open(directory / FILE_NAME);
  return !opened && opened.error() == Failure::damaged;
}

Result<> set_aside_database(const Path& directory) {
  return or_text(database::set_aside(directory / FILE_NAME), std::string(DAMAGED));
}

Result<> remove_database_directory(const Path& directory) {
  const auto removed = database::remove_database(directory / FILE_NAME);
  if (!removed && removed.error() != Failure::missing) {
    return or_text(removed, "bootstrap quarantine removal failed");
  }
  std::error_code error;
  std::filesystem::remove_all(directory, error);
  if (error) return fail("bootstrap quarantine removal failed", error.message());
  return {};
}

}  // namespace korvane::bootstrap
