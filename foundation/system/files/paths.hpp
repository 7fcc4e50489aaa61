#pragma once

#include <string>

#include "foundation/system/files/descriptor.hpp"
#include "foundation/system/files/file_facts.hpp"

// Files that are named by a whole path, because somebody else has chosen it. Links above the last
// name are followed. Where this program chooses the place, take `PrivateDirectory`.
namespace korvane::system {

FileResult<FileFacts> facts_at(const std::string& path);

// `flags` as those of the system's call. Never waits for the other end of a pipe.
FileResult<Descriptor> open_path(const std::string& path, int flags);

// The path of an existing file or directory from the root on, without any link.
FileResult<std::string> real_path(const std::string& path);

}  // namespace korvane::system
