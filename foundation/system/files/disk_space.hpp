#pragma once

#include <cstdint>
#include <string>

#include "foundation/system/files/file_error.hpp"

namespace korvane::system {

// Bytes that this user may still write where `path` lies.
FileResult<std::uint64_t> free_disk_space(const std::string& path);

}  // namespace korvane::system
