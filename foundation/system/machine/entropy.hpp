#pragma once

#include <cstdint>
#include <span>

namespace korvane::system {

// Fills `out` with random bytes from the operating system, fit for keys. Returns false if the
// system has none: then the caller must fail, not use other bytes.
[[nodiscard]] bool fill_random(std::span<std::uint8_t> out);

}  // namespace korvane::system
