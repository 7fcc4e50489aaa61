#pragma once

namespace korvane::system {

// As long as it lives, all folders are like those of simple network shares: renaming always
// replaces, and a file has one name. One at a time.
class PlainFileSystem {
 public:
  enum class Files { have_one_name, may_have_several };
  explicit PlainFileSystem(Files files = Files::have_one_name);
  ~PlainFileSystem();
  PlainFileSystem(const PlainFileSystem&) = delete;
  PlainFileSystem& operator=(const PlainFileSystem&) = delete;
};

}  // namespace korvane::system
