#pragma once

#include <cstdint>
#include <functional>

#include "foundation/concurrency/limits/cancellation.hpp"

namespace korvane::safes {

// Work on files that may be large, for whoever waits for it: he can end it, and hears how it goes.
struct Task {
  Cancellation cancellation = {};
  // Of the files' content, each time that a part is done. What has to be done again counts again.
  std::function<void(std::uint64_t bytes)> advanced = {};

  bool cancelled() const { return cancellation.cancelled(); }
  void advance(std::uint64_t bytes) const {
    if (advanced) advanced(bytes);
  }
};

}  // namespace korvane::safes
