#pragma once

#include <optional>

#include "foundation/system/files/file_error.hpp"
#include "foundation/values/bytes/bytes.hpp"

namespace korvane::system {

// What tells a file from every copy of it, and from the same file as another computer sees it: its
// inode, when it was made, and the name of this computer. Nothing where the system does not say
// when that was.
FileResult<std::optional<Bytes>> birth_of(int descriptor);

}  // namespace korvane::system
