#pragma once

#include <string>

#include "foundation/system/files/private_directory.hpp"

namespace korvane::system {

// As `PrivateDirectory::open`, for one of this user's that may have come back from a stick, a
// synchroniser or an archive: if it must be closed to others, and they can read it, it is closed
// first. Where they could write, something of theirs may lie in it, and it is refused.
FileResult<PrivateDirectory> open_restored(const std::string& path, const FileRules& rules = {});

}  // namespace korvane::system
