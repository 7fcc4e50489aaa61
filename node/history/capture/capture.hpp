#pragma once

#include <memory>
#include <span>
#include <vector>

#include "foundation/concurrency/limits/budget.hpp"
#include "foundation/concurrency/limits/cancellation.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "node/history/capture/error.hpp"
#include "node/history/capture/results.hpp"

namespace korvane::history {

class WorkRead;

// One open capture. Its objects are read once, in order and without a gap. A thread of its own sees
// the stores as they were when it began, and lets them go once the time is over. Whoever destroys
// the capture cancels it.
class Capture {
 public:
  static constexpr std::size_t MOST_RANGES = 8;

  // What its thread holds, and gives back in the opposite order.
  struct Holdings {
    Budget::Reservation turn;  // to be the one capture of the node
    Budget::Reservation memory;
    std::unique_ptr<WorkRead> read;
  };
  // Waits until the inventory is made.
  static HistoryResult<Capture> start(const Request& request, Holdings holdings,
                                      const Cancellation& stop);
  Capture(Capture&&) noexcept;
  Capture& operator=(Capture&&) noexcept;
  ~Capture();

  const Inventory& inventory() const;
  // Its time is over, or it was stopped: every call will fail.
  bool ended() const;

  // After a failure the same range may be asked for again, unless the time is over.
  HistoryResult<Chunk> read(const Id& capture_id, const Range& range);
  // A failure ends the capture, unless the ranges do not follow each other: then nothing was read.
  HistoryResult<std::vector<Chunk>> read_batch(const Id& capture_id, std::span<const Range> ranges);
  // Ends it in any case. Fails if not everything was read.
  HistoryResult<Closed> close() &&;

 private:
  struct State;
  explicit Capture(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace korvane::history
