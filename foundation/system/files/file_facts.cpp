#include "foundation/system/files/file_facts.hpp"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

namespace korvane::system {

FileFacts FileFacts::from(const struct stat& raw) {
  const auto kind = S_ISREG(raw.st_mode)    ? FileKind::file
                    : S_ISDIR(raw.st_mode)  ? FileKind::directory
                    : S_ISLNK(raw.st_mode)  ? FileKind::link
                    : S_ISSOCK(raw.st_mode) ? FileKind::socket
                                            : FileKind::other;
  const auto milliseconds = raw.st_mtim.tv_sec * 1000 + raw.st_mtim.tv_nsec / 1'000'000;
  return {
      .id = {raw.st_dev, raw.st_ino},
      .kind = kind,
      .own = raw.st_uid == geteuid(),
      .mode = raw.st_mode & 0777U,
      .links = raw.st_nlink,
      .size = static_cast<std::uint64_t>(raw.st_size),
      .allocated = static_cast<std::uint64_t>(raw.st_blocks) * 512,
      .block_size = static_cast<std::uint64_t>(raw.st_blksize),
      .modified_ms = static_cast<std::uint64_t>(std::max<std::int64_t>(milliseconds, 0)),
  };
}

FileResult<FileFacts> facts_of(int descriptor) {
  struct stat raw{};
  if (fstat(descriptor, &raw) != 0) return file_fail(FileStep::inspect);
  return FileFacts::from(raw);
}

bool keeps_to(const FileFacts& facts, FileKind kind, const FileRules& rules) {
  if (facts.kind != kind || (rules.own && !facts.own)) return false;
  if (kind == FileKind::file && rules.one_link && facts.links != 1) return false;
  switch (rules.access) {
    case Access::any:
      return true;
    case Access::closed:
      return (facts.mode & 0077U) == 0;
    case Access::exact:
      return facts.mode == (kind == FileKind::directory ? 0700U : 0600U);
  }
  return false;
}

}  // namespace korvane::system
