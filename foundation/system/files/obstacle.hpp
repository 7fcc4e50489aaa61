#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "foundation/system/files/file_facts.hpp"

namespace korvane::system {

// Why a place cannot be used, for whoever can clear it: "is a file where a folder belongs", "Move
// it to another place".
struct Obstacle {
  std::string_view fault, way_out;
};
// Of what lies there, also of a link. Without `wanted`, files and folders are none.
std::optional<Obstacle> obstacle_at(const std::filesystem::path& place,
                                    std::optional<FileKind> wanted);

}  // namespace korvane::system
