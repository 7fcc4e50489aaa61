#include "foundation/system/files/paths.hpp"

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdlib>
#include <memory>

namespace korvane::system {

FileResult<FileFacts> facts_at(const std::string& path) {
  if (path.find('\0') != std::string::npos) return file_fail(FileStep::inspect, EINVAL);
  struct stat raw{};
  if (lstat(path.c_str(), &raw) != 0) return file_fail(FileStep::inspect);
  return FileFacts::from(raw);
}

FileResult<Descriptor> open_path(const std::string& path, int flags) {
  if (path.find('\0') != std::string::npos) return file_fail(FileStep::open, EINVAL);
  Descriptor file(::open(path.c_str(), flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600));
  if (!file) return file_fail(FileStep::open);
  return file;
}

FileResult<std::string> real_path(const std::string& path) {
  if (path.find('\0') != std::string::npos) return file_fail(FileStep::inspect, EINVAL);
  const std::unique_ptr<char, void (*)(void*)> real(realpath(path.c_str(), nullptr), std::free);
  if (!real) return file_fail(FileStep::inspect);
  return std::string(real.get());
}

}  // namespace korvane::system
