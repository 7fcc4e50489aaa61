#include "foundation/system/files/disk_space.hpp"

#include <sys/statvfs.h>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::system {

FileResult<std::uint64_t> free_disk_space(const std::string& path) {
  struct statvfs facts{};
  if (path.find('\0') != std::string::npos) return file_fail(FileStep::inspect, EINVAL);
  if (statvfs(path.c_str(), &facts) != 0) return file_fail(FileStep::inspect);
  return saturating_mul<std::uint64_t>(facts.f_bavail, facts.f_frsize);
}

}  // namespace korvane::system
