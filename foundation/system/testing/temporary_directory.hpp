#pragma once

#include <string>
#include <string_view>

#include "foundation/system/files/private_directory.hpp"

namespace korvane::system {

// A new private directory for one test, removed with all its content.
class TemporaryDirectory {
 public:
  TemporaryDirectory();
  ~TemporaryDirectory();
  TemporaryDirectory(const TemporaryDirectory&) = delete;
  TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;

  const std::string& path() const { return path_; }
  std::string path(std::string_view name) const { return path_ + "/" + std::string(name); }
  PrivateDirectory open() const;

 private:
  std::string path_;
};

}  // namespace korvane::system
