#pragma once

#include <string>
#include <string_view>

#include "foundation/system/files/file_error.hpp"

namespace korvane::system {

// The name for a system call. A zero byte would cut it short, and a slash would leave the
// directory.
FileResult<std::string> entry_name(std::string_view name, FileStep step);

}  // namespace korvane::system
