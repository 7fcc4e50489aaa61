#include "foundation/system/machine/entropy.hpp"

#include <sys/random.h>

#include <cerrno>

namespace korvane::system {

bool fill_random(std::span<std::uint8_t> out) {
  while (!out.empty()) {
    const auto got = getrandom(out.data(), out.size(), 0);
    if (got < 0 && errno != EINTR) return false;
    // A signal may end the call early, so the loop asks for the rest.
    if (got > 0) out = out.subspan(static_cast<std::size_t>(got));
  }
  return true;
}

}  // namespace korvane::system
