#pragma once

#include <cstdint>
#include <span>

namespace korvane::system {

// Random bytes from the operating system, fit for keys. False if it gave none; nothing may take
// their place then.
[[nodiscard]] bool fill_random(std::span<std::uint8_t> out);

}  // namespace korvane::system
