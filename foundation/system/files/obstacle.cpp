#include "foundation/system/files/obstacle.hpp"

#include "foundation/system/files/paths.hpp"

namespace korvane::system {

std::optional<Obstacle> obstacle_at(const std::filesystem::path& place,
                                    std::optional<FileKind> wanted) {
  const auto facts = facts_at(place);
  if (!facts || facts->kind == wanted) return std::nullopt;
  if (facts->kind == FileKind::link) {
    std::error_code failure;
    if (std::filesystem::exists(place, failure)) {
      return Obstacle{"is a link", "Put there what it leads to"};
    }
    return Obstacle{"is a link to something that is not there",
                    "Connect its disk, or remove the link"};
  }
  if (facts->kind != FileKind::file && facts->kind != FileKind::directory) {
    return Obstacle{"is neither a file nor a folder", "Remove it"};
  }
  if (!wanted) return std::nullopt;
  return Obstacle{*wanted == FileKind::directory ? "is a file where a folder belongs"
                                                 : "is a folder where a file belongs",
                  "Move it to another place"};
}

}  // namespace korvane::system
