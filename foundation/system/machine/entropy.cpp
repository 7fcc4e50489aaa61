#include "foundation/system/machine/entropy.hpp"

#include <sys/random.h>

#include <cerrno>

namespace korvane::system {

bool fill_random(std::span<std::uint8_t> out) {
  while (!out.empty()) {
    const auto got = getrandom(out.data(), out.size(), 0);
    if (got < 0 && errno != EINTR) return false;
    if (got > 0) out = out.subspan(static_cast<std::size_t>(got));  // a signal may end it early
  }
  return true;
}

}  // namespace korvane::system
