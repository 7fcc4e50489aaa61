#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace korvane::crypto {

// A Bloom filter of the passwords that were found most often in leaked collections: the million of
// all together, and the first ones of each. Of other passwords of up to 16 bytes, one in ten
// thousand looks like one of them; of longer ones, such as phrases of some words, practically none.
// Capital letters of ASCII count as small ones. `korvane-leaked-passwords` has made it.
inline constexpr std::size_t LEAKED_FILTER_BYTES = 3 << 19;

bool is_leaked(std::string_view password);

// The bits of the filter that say so. Short passwords have only half as many; the rest are
// repeated.
using LeakedPlaces = std::array<std::uint32_t, 20>;
LeakedPlaces leaked_places(std::string_view password);

}  // namespace korvane::crypto
