#pragma once

#include <cstdint>

namespace korvane::chain_store::retention {

struct HeightRange {  // includes both heights
  std::uint64_t first = 0;
  std::uint64_t last = 0;
};

}  // namespace korvane::chain_store::retention
