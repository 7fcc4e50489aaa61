#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/errors/io_error.hpp"

namespace korvane::peers {

// How slow a source may be.
struct ReadPace {
  std::uint64_t minimum_rate = 0;                       // bytes per second, over one window
  std::optional<std::chrono::nanoseconds> rate_window;  // none: only standstill counts
  std::chrono::nanoseconds stall_after{};               // the longest time without a byte
};

// What a reader received and when. The reading thread reports, others ask. Copies share the record.
class ReadProgress {
 public:
  explicit ReadProgress(Instant start = std::chrono::steady_clock::now());

  IoResult<> received(std::uint64_t bytes, Instant now) const;
  // Fails from the first time on that the source was too slow, whatever arrives later.
  IoResult<> check(const ReadPace& pace, Instant now) const;
  bool expired() const;

 private:
  struct State {
    Instant last_progress;
    Instant window_start;
    std::uint64_t window_bytes = 0;
    bool stalled = false;
  };
  std::shared_ptr<Guarded<State>> state_;
};

}  // namespace korvane::peers
