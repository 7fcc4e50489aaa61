#include "desktop/safes/standard/early_writes.hpp"

#include <fcntl.h>

#include <utility>

namespace korvane::safes {

void EarlyWrites::wrote(int file, std::uint64_t bytes) {
  constexpr std::uint64_t AT_ONCE = std::uint64_t{8} << 20;
  constexpr std::uint64_t MOST_UNWRITTEN = 4 * AT_ONCE;
  const std::uint64_t before = std::exchange(size_, size_ + bytes);
  if (before / AT_ONCE == size_ / AT_ONCE) return;
  sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE);
  if (size_ <= MOST_UNWRITTEN) return;
  sync_file_range(file, 0, static_cast<off_t>(size_ - MOST_UNWRITTEN), SYNC_FILE_RANGE_WAIT_BEFORE);
}

}  // namespace korvane::safes
