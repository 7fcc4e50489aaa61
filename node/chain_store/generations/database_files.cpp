#include "node/chain_store/generations/database_files.hpp"

#include <fcntl.h>

#include <utility>

#include "foundation/system/files/paths.hpp"

namespace korvane::chain_store {

using namespace system;

namespace {

int creation(bool create) { return create ? O_CREAT | O_EXCL : 0; }

}  // namespace

Result<> sync_parent(const std::string& path) {
  constexpr auto failed = "native database directory durability unavailable";
  const auto slash = path.find_last_of('/');
  const auto parent = slash == std::string::npos ? "." : path.substr(0, slash == 0 ? 1 : slash);
  if (path.find('\0') != std::string::npos) return fail(failed);
  const Descriptor directory(::open(parent.c_str(), O_RDONLY | O_CLOEXEC));
  if (!directory || !flush(directory.number())) return fail(failed);
  return {};
}

Result<OpenedFile> open_regular_file(const std::string& path, bool create) {
  const auto before = facts_at(path);
  // A zero byte is reported as what it is for the caller: a file that cannot be opened.
  if (!before && before.error().number == EINVAL) return fail("native database file unavailable");
  if (!before && !before.error().missing()) return fail("native database path unavailable");
  if (!before && !create) return fail("initialized native database missing");
  if (before && (before->kind != FileKind::file || before->size == 0)) {
    return fail("native database path must be a nonempty regular file");
  }

  auto file = KORVANE_TRY(
      or_text(open_path(path, O_RDWR | creation(!before)), "native database file unavailable"));
  OpenedFile opened{std::move(file), !before};
  const auto facts = KORVANE_TRY(
      or_text(facts_of(opened.file.number()), "native database file metadata unavailable"));
  const auto after =
      KORVANE_TRY(or_text(facts_at(path), "native database path changed while opening"));
  const bool regular = facts.kind == FileKind::file && after.kind == FileKind::file;
  if (!regular || facts.id != after.id || (before && before->id != facts.id)) {
    return fail("native database path changed or is not regular");
  }
  return opened;
}

Result<CheckedFile> checked_file(const std::string& path, bool create) {
  auto file = KORVANE_TRY(
      or_text(open_path(path, O_RDWR | creation(create)), "generation file unavailable"));
  const auto facts =
      KORVANE_TRY(or_text(facts_of(file.number()), "generation file metadata unavailable"));
  if (!keeps_to(facts, FileKind::file, PRIVATE_FILE)) {
    return fail("generation file is not private regular owner data");
  }
  const auto now = KORVANE_TRY(or_text(facts_at(path), "generation file path unavailable"));
  if (!keeps_to(now, FileKind::file, PRIVATE_FILE) || now.id != facts.id) {
    return fail("generation file identity changed while opening");
  }
  return CheckedFile{std::move(file), facts.id};
}

Result<FileId> path_file_id(const std::string& path) {
  const auto facts = KORVANE_TRY(or_text(facts_at(path), "generation file path unavailable"));
  if (!keeps_to(facts, FileKind::file, PRIVATE_FILE)) {
    return fail("generation file is not private regular owner data");
  }
  return facts.id;
}

}  // namespace korvane::chain_store
