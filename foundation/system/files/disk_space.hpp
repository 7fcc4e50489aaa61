#pragma once

#include <cstdint>
#include <string>

#include "foundation/system/files/file_error.hpp"

namespace korvane::system {

// Returns how many bytes this user can still write to the disk that holds `path`.
FileResult<std::uint64_t> free_disk_space(const std::string& path);

}  // namespace korvane::system
