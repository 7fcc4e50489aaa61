#include "foundation/system/files/restored_directory.hpp"

#include <sys/stat.h>

#include "foundation/values/errors/result.hpp"

namespace korvane::system {

FileResult<PrivateDirectory> open_restored(const std::string& path, const FileRules& rules) {
  auto directory = PrivateDirectory::open(path, rules);
  if (directory || directory.error().step != FileStep::not_private) return directory;
  const auto open = KORVANE_TRY(PrivateDirectory::open(path, {Access::any, rules.own}));
  const auto facts = KORVANE_TRY(facts_of(open.descriptor()));
  if ((facts.mode & 0022) != 0) return directory;
  fchmod(open.descriptor(), 0700);  // some disks refuse it, or don't keep it
  return PrivateDirectory::open(path, rules);
}

}  // namespace korvane::system
