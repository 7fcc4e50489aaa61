#pragma once

#include <cstdint>
#include <filesystem>

namespace korvane::system {

// Turns one bit of a file over, as a disk does: whatever stood there, it is something else then. A
// file that ends before gets longer. Counts from the end if `at` is negative.
void flip_bit(const std::filesystem::path& file, std::int64_t at);

}  // namespace korvane::system
