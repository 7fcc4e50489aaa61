#pragma once

#include <string>
#include <utility>

#include "foundation/system/files/lock_file.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::service_files {

// Lets one process at a time change a node's folder, until it is destroyed or the process ends. The
// file "service.lock" stays.
class Lease {
 public:
  // Never waits.
  static Result<Lease> acquire(const std::string& directory);

  const std::string& directory() const { return directory_; }  // as `data_directory` gives it

 private:
  Lease(std::string directory, system::LockFile lock)
      : directory_(std::move(directory)), lock_(std::move(lock)) {}

  std::string directory_;
  system::LockFile lock_;
};

}  // namespace korvane::service_files
