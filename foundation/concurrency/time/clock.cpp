#include "foundation/concurrency/time/clock.hpp"

#include <algorithm>

namespace korvane {

std::uint64_t SystemClock::unix_ms() const {
  using std::chrono::milliseconds;
  const auto since_1970 = std::chrono::system_clock::now().time_since_epoch();
  const auto count = std::chrono::duration_cast<milliseconds>(since_1970).count();
  return static_cast<std::uint64_t>(std::max<milliseconds::rep>(count, 0));
}

Instant SystemClock::monotonic() const { return std::chrono::steady_clock::now(); }

}  // namespace korvane
