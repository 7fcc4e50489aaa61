#pragma once

#include <string_view>

#include "foundation/system/files/private_directory.hpp"

namespace korvane::system {

// Keeps other processes, and other holders in this one, out until it is destroyed. The file stays.
class LockFile {
 public:
  // Makes the file if it is missing. Never waits: `lock` with EWOULDBLOCK means that somebody holds
  // it.
  static FileResult<LockFile> try_lock(const PrivateDirectory& directory, std::string_view name,
                                       const FileRules& rules = PRIVATE_FILE);

  const FileFacts& facts() const { return facts_; }  // of the file, when it was locked

 private:
  LockFile(Descriptor descriptor, const FileFacts& facts);

  Descriptor descriptor_;
  FileFacts facts_;
};

}  // namespace korvane::system
