#pragma once

#include <compare>
#include <cstdint>

#include "foundation/system/files/file_error.hpp"

struct stat;

namespace korvane::system {

// The same for two names exactly if they lead to one file.
struct FileId {
  std::uint64_t device = 0;
  std::uint64_t inode = 0;

  auto operator<=>(const FileId&) const = default;
};

enum class FileKind : std::uint8_t { file, directory, link, socket, other };

// What the system says about a file.
struct FileFacts {
  FileId id;
  FileKind kind = FileKind::other;
  bool own = false;        // belongs to the effective user
  std::uint32_t mode = 0;  // permission bits, 0777 at most
  std::uint64_t links = 0;
  std::uint64_t size = 0;
  std::uint64_t allocated = 0;    // bytes on the disk
  std::uint64_t block_size = 0;   // what the disk hands out at least
  std::uint64_t modified_ms = 0;  // since 1970

  static FileFacts from(const struct stat& raw);
};

FileResult<FileFacts> facts_of(int descriptor);

// Who may reach a file or directory for it to be trusted.
enum class Access : std::uint8_t {
  any,
  closed,  // nobody but its owner
  exact,   // the owner reads and writes (0600), and opens a directory (0700)
};

struct FileRules {
  Access access = Access::closed;
  bool own = true;
  bool one_link = true;  // of files
};

inline constexpr FileRules PRIVATE_FILE{Access::exact, true, true};
// What need not be protected by who may reach it. Sticks and folders in the cloud give every file
// back with other permissions.
inline constexpr FileRules ANY_FILE{Access::any, false, false};

bool keeps_to(const FileFacts& facts, FileKind kind, const FileRules& rules);

}  // namespace korvane::system
