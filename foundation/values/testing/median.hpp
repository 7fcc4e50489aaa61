#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

namespace korvane {

// For benchmarks: one measurement that was disturbed does not count. There is at least one.
inline double median(std::vector<double> values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

}  // namespace korvane
