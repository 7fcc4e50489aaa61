#pragma once

#include <deque>
#include <optional>

#include "foundation/concurrency/time/instant.hpp"

namespace korvane::mining {

// How fast the machine has hashed in the last ten minutes, while it did so.
class Hashrate {
 public:
  // A batch ends now.
  void record(Instant now, std::chrono::nanoseconds busy, std::uint64_t hashes);
  // Hashes per second. Nothing before so many seconds have passed, or if it did not search.
  std::optional<std::uint64_t> average(Instant now, std::uint64_t window_seconds) const;

 private:
  struct Sample {
    std::uint64_t second = 0;  // since `base_`
    std::uint64_t hashes = 0;
    std::chrono::nanoseconds busy{};
  };
  std::optional<std::uint64_t> second_of(Instant now) const;

  std::optional<Instant> base_;
  std::deque<Sample> samples_;
};

// Hashes per second; nothing for no time.
std::optional<std::uint64_t> hash_rate(std::uint64_t hashes, std::chrono::nanoseconds busy);

}  // namespace korvane::mining
