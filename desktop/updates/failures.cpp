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
std::string fault_of(const path& place, const system::FileError& error, std::string_view then) {
  const auto say = [&](std::string_view fault, std::string_view way_out) {
    return fmt::format("{} {}. {}, and {}.", place.native(), fault, way_out, then);
  };
  const auto facts = system::facts_at(place);
  if (!facts) return "";
  if (facts->kind == FileKind::link) {
    std::error_code failure;
    if (!std::filesystem::exists(place, failure)) {
      return say("is a link to something that is not there",
                 "Connect its disk, or remove the link");
    }
    return say("is a link", "Put there what it leads to");
  }
  if (facts->kind != FileKind::file && facts->kind != FileKind::directory) {
    return say("is neither a file nor a folder", "Remove it");
  }
  if (error.number == ENOTDIR && facts->kind == FileKind::file) {
    return say("is a file where a folder belongs", "Move it to another place");
  }
  if (error.number == EISDIR && facts->kind == FileKind::directory) {
    return say("is a folder where a file belongs", "Move it to another place");
  }
  if (error.step != FileStep::not_private) return "";
  if (!facts->own) {
    return say("belongs to another user of this computer", "Give it back to your user account");
  }
  if ((facts->mode & 0022) != 0) {
    return fmt::format(
        "Others can write to {}. Take that permission away from them, and {}. If its disk has no "
        "permissions, unpack the new version by hand.",
        place.native(), then);
  }
  return facts->kind == FileKind::directory ? unfit(place.parent_path()) : "";
}

std::string sentence(const path& place, const system::FileError& error, std::string_view then) {
  switch (error.number) {
    case ENOSPC:
    case EDQUOT:
      return fmt::format("The disk with {} is full. Make room on it, and {}.", place.native(),
                         then);
    case EROFS:
      return fmt::format("The disk with {} can only be read. Make it writable, and {}.",
                         place.native(), then);
    case EACCES:
    case EPERM:
      return fmt::format(
          "You do not have permission for {}. Give your user account access to it, and {}.",
          place.native(), then);
    default:
      return fault_of(place, error, then);
  }
}

}  // namespace

Error failure_at(const path& place, const system::FileError& error, const char* word,
                 std::string_view then) {
  // What can't be made is refused by the folder around it.
  const path at = error.step == FileStep::create ? place.parent_path() : place;
  return {word, sentence(at, error, then)};
}

Error unfit_disk(const path& place) { return {FAILED, unfit(place)}; }

}  // namespace korvane::updates
