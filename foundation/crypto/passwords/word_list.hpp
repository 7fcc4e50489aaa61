#pragma once

#include <cstddef>
#include <string_view>

namespace korvane::crypto {

// The English words of BIP-39 in their order, from "abandon" to "zoo": 3 to 8 lower-case letters
// each, and no two begin with the same four.
inline constexpr std::size_t WORD_COUNT = 2048;
std::string_view word(std::size_t index);

}  // namespace korvane::crypto
