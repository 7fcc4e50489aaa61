#pragma once

#include <cstddef>

#include "chain/stark/field/extension.hpp"

namespace korvane::stark {

// Two neighbours in a codeword are the values of a polynomial at y and −y. They determine its even
// and its odd part at y², and a random combination of the two is an entry of the next codeword.
// `half_inverse` is 1/(2·y).
inline Extension fold(const Extension& at_y, const Extension& at_minus_y, Field half_inverse,
                      const Extension& challenge) {
  constexpr Field HALF = Field(2).inverse();
  return (at_y + at_minus_y) * HALF + challenge * ((at_y - at_minus_y) * half_inverse);
}

}  // namespace korvane::stark
