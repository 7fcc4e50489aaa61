#include "desktop/safes/standard/new_folder.hpp"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>

#include <cerrno>

namespace korvane::safes {

SafeResult<NewFolder> NewFolder::beside(const Path& folder) {
  const char* const name = KORVANE_TRY(system_path(folder));
  struct stat raw{};
  if (lstat(name, &raw) == 0) return std::unexpected(SafeError::name_taken);
  if (errno != ENOENT) return std::unexpected(last_error());
  const ItemId random = KORVANE_TRY(random_item_id());
  const Path plain = folder.has_filename() ? folder : folder.parent_path();  // without a last slash
  return NewFolder(folder, plain.parent_path() / ("unfinished-" + to_hex(random)));
}

NewFolder::~NewFolder() {
  std::error_code ignored;
  if (!unfinished_.empty()) std::filesystem::remove_all(unfinished_, ignored);
}

SafeResult<> NewFolder::publish() {
  // A folder can replace nothing but an empty one.
  if (::rename(unfinished_.c_str(), folder_.c_str()) != 0) {
    return std::unexpected(name_error(folder_, {system::FileStep::publish, errno}));
  }
  // Until the name is on the disk, where the disk can say so.
  const Path parent = std::exchange(unfinished_, {}).parent_path();
  const system::Descriptor above(
      ::open(parent.empty() ? "." : parent.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (above) static_cast<void>(system::flush(above.number()));
  return {};
}

}  // namespace korvane::safes
