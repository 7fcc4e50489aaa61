#pragma once

#include <string>
#include <utility>

#include "desktop/safes/standard/directory.hpp"

namespace korvane::safes {

// The place of a safe that is being made: a folder `unfinished-…` beside the one that it will be.
// So a killed creation does not take the name, and one that failed leaves nothing.
class NewFolder {
 public:
  // `name_taken` if there is something of this name. Makes nothing yet.
  static SafeResult<NewFolder> beside(const Path& folder);
  NewFolder(NewFolder&& other) noexcept
      : folder_(std::move(other.folder_)), unfinished_(std::exchange(other.unfinished_, {})) {}
  ~NewFolder();  // removes the folder, unless it has its name

  const Path& path() const { return unfinished_; }
  // Gives it its name. No file in it may be open: some network shares refuse that.
  SafeResult<> publish();

 private:
  NewFolder(Path folder, Path unfinished)
      : folder_(std::move(folder)), unfinished_(std::move(unfinished)) {}

  Path folder_;
  Path unfinished_;  // empty once it has its name
};

}  // namespace korvane::safes
