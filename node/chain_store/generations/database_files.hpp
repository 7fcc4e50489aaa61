#pragma once

#include <string>

#include "foundation/system/files/descriptor.hpp"
#include "foundation/system/files/file_facts.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::chain_store {

// Files that a database opens by their path: checked before and after, because the path may change
// in between. The texts are those that operators see.

// Makes the entry of a new or renamed file last.
Result<> sync_parent(const std::string& path);

struct OpenedFile {
  system::Descriptor file;
  bool created = false;
};
// Opens a file that holds something. With `create` a missing one is made.
Result<OpenedFile> open_regular_file(const std::string& path, bool create);

struct CheckedFile {
  system::Descriptor file;
  system::FileId id;
};
// Opens a private file: the user's own, mode 0600, one link. With `create` it must not exist.
Result<CheckedFile> checked_file(const std::string& path, bool create);
Result<system::FileId> path_file_id(const std::string& path);

}  // namespace korvane::chain_store
