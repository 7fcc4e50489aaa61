#pragma once

#include <string_view>
#include <utility>

#include "foundation/system/files/private_directory.hpp"

namespace korvane::system {

// The lock of an open file, until this is destroyed.
class FileLock {
 public:
  FileLock() = default;
  // Never waits: EWOULDBLOCK means that somebody holds it.
  static FileResult<FileLock> try_lock(Descriptor file, bool shared);
  FileLock(FileLock&&) noexcept = default;
  FileLock& operator=(FileLock&&) noexcept = default;
  ~FileLock();

 private:
  explicit FileLock(Descriptor file) : file_(std::move(file)) {}

  Descriptor file_;
};

// Keeps other processes, and other holders in this one, out until it is destroyed. The file stays.
class LockFile {
 public:
  // Makes the file if it is missing. Never waits: `lock` with EWOULDBLOCK means that somebody holds
  // it.
  static FileResult<LockFile> try_lock(const PrivateDirectory& directory, std::string_view name,
                                       const FileRules& rules = PRIVATE_FILE);

  const FileFacts& facts() const { return facts_; }  // of the file, when it was locked

 private:
  LockFile(FileLock lock, const FileFacts& facts);

  FileLock lock_;
  FileFacts facts_;
};

}  // namespace korvane::system
