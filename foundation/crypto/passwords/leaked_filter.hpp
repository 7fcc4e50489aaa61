#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace korvane::crypto {

// A Bloom filter of the passwords that were found most often in leaked collections: the million of
// all together, and the first ones of each. Of other passwords, one in many thousand looks like one
// of them. Capital letters of ASCII count as small ones. `korvane-leaked-passwords` has made it.
inline constexpr std::size_t LEAKED_FILTER_BYTES = 3 << 19;

bool is_leaked(std::string_view password);

// The bits of the filter that say so.
using LeakedPlaces = std::array<std::uint32_t, 10>;
LeakedPlaces leaked_places(std::string_view password);

}  // namespace korvane::crypto
