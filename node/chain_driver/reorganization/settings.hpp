#pragma once

#include <cstdint>

#include "foundation/concurrency/limits/budget.hpp"

namespace korvane::chain_driver {

// What changes of branch may use.
struct ReorganizationSettings {
  Budget blocks;  // shared with everything that holds bodies
  Budget states;  // for copies of the whole state of the chain
  // Bytes on the disk that a replay leaves free.
  std::uint64_t least_free_disk = (std::uint64_t{20} << 30) + (64 << 20);
};

}  // namespace korvane::chain_driver
