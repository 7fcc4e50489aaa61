#include "foundation/system/files/file_birth.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/utsname.h>

#include "foundation/values/bytes/writer.hpp"

namespace korvane::system {

FileResult<std::optional<Bytes>> birth_of(int descriptor) {
  struct statx facts{};
  utsname computer{};
  if (statx(descriptor, "", AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &facts) != 0 ||
      uname(&computer) != 0) {
    return file_fail(FileStep::inspect);
  }
  if ((facts.stx_mask & STATX_BTIME) == 0) return std::nullopt;
  ByteWriter birth;
  birth.u64(facts.stx_ino);
  birth.u64(static_cast<std::uint64_t>(facts.stx_btime.tv_sec)).u32(facts.stx_btime.tv_nsec);
  birth.text(computer.nodename);
  return std::move(birth).take();
}

}  // namespace korvane::system
