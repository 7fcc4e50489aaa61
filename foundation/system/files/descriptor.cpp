#include "foundation/system/files/descriptor.hpp"

#include <unistd.h>

#include <algorithm>

namespace korvane::system {

void Descriptor::close() {
  if (number_ >= 0) ::close(std::exchange(number_, -1));
}

FileResult<> write_all(int descriptor, ByteView bytes) {
  while (!bytes.empty()) {
    const auto written = ::write(descriptor, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return file_fail(FileStep::write);
    if (written == 0) return file_fail(FileStep::write, EIO);
    bytes = bytes.subspan(static_cast<std::size_t>(written));
  }
  return {};
}

FileResult<std::size_t> read_at(int descriptor, std::uint64_t offset, std::span<std::uint8_t> out) {
  std::size_t total = 0;
  while (total < out.size()) {
    const auto count = ::pread(descriptor, out.data() + total, out.size() - total,
                               static_cast<off_t>(offset + total));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return file_fail(FileStep::read);
    if (count == 0) break;
    total += static_cast<std::size_t>(count);
  }
  return total;
}

FileResult<> flush(int descriptor) {
  while (::fsync(descriptor) != 0) {
    if (errno == EINTR) continue;
    // Some file systems cannot flush a directory, such as one that a virtual machine shares with
    // its host. Then everything on the file system is flushed.
    if (is_unsupported() && ::syncfs(descriptor) == 0) break;
    return file_fail(FileStep::flush);
  }
  return {};
}

}  // namespace korvane::system
