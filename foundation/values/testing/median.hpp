#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace korvane {

// For benchmarks: a single disturbed measurement does not change the median. `values` must not be
// empty.
inline double median(std::vector<double> values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

}  // namespace korvane
