#include "desktop/updates/failures.hpp"

#include <fmt/format.h>

#include "foundation/system/files/paths.hpp"

namespace korvane::updates {

namespace {

using std::filesystem::path;
using system::FileKind;
using system::FileStep;

std::string unfit(const path& place) {
  return fmt::format(
      "The disk with {} has no permissions or links, which an update needs. Unpack the new version "
      "by hand.",
      place.native());
}

// What is wrong with the place itself. Empty: nothing that its user could mend.
std::string fault_of(const path& place, bool must_be_private) {
  const auto facts = system::facts_at(place);
  if (!facts) return "";
  if (facts->kind == FileKind::link) {
    return fmt::format("{} is a link. Put there what it leads to, and install the update again.",
                       place.native());
  }
  if (facts->kind != FileKind::file && facts->kind != FileKind::directory) {
    return fmt::format(
        "{} is neither a file nor a folder. Remove it, and install the update again.",
        place.native());
  }
  if (!must_be_private) return "";
  if (!facts->own) {
    return fmt::format(
        "{} belongs to another user of this computer. Give it back to your user account, and "
        "install the update again.",
        place.native());
  }
  if ((facts->mode & 0022) != 0) {
    return fmt::format(
        "Others can write to {}. Take that permission away from them, and install the update "
        "again. If its disk has no permissions, unpack the new version by hand.",
        place.native());
  }
  return facts->kind == FileKind::directory ? unfit(place.parent_path()) : "";
}

std::string sentence(const path& place, const system::FileError& error) {
  switch (error.number) {
    case ENOSPC:
    case EDQUOT:
      return fmt::format("The disk with {} is full. Make room on it, and install the update again.",
                         place.native());
    case EROFS:
      return fmt::format(
          "The disk with {} can only be read. Make it writable, and install the update again.",
          place.native());
    case EACCES:
    case EPERM:
      return fmt::format(
          "You do not have permission for {}. Give your user account access to it, and install the "
          "update again.",
          place.native());
    default:
      return fault_of(place, error.step == FileStep::not_private);
  }
}

}  // namespace

Error failure_at(const path& place, const system::FileError& error, const char* word) {
  // What can't be made is refused by the folder around it.
  const path at = error.step == FileStep::create ? place.parent_path() : place;
  return {word, sentence(at, error)};
}

Error unfit_disk(const path& place) { return {FAILED, unfit(place)}; }

}  // namespace korvane::updates
