#pragma once

#include <cstddef>
#include <vector>

#include "chain/stark/field/extension.hpp"

namespace korvane::stark {

constexpr std::size_t reverse_bits(std::size_t number, unsigned bits) {
  std::size_t reversed = 0;
  for (; bits != 0; --bits, number >>= 1) reversed = reversed << 1 | (number & 1);
  return reversed;
}

// Returns the point whose values are in row `row` of a commitment with 2^log_rows rows.
inline Field row_point(std::size_t row, unsigned log_rows) {
  return GENERATOR * root_of_unity(log_rows).power(reverse_bits(row, log_rows));
}

// Returns 1, base, base², …
std::vector<Extension> powers(const Extension& base, std::size_t count);

}  // namespace korvane::stark
