#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "foundation/concurrency/limits/cancellation.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/errors/io_error.hpp"

namespace korvane {

// What ends an operation beside its time and its own flag. Several threads may ask it.
class EndCondition {
 public:
  virtual ~EndCondition() = default;

  // Asked before the time is looked at. `cancelled` is the operation's own flag, which the
  // condition may overrule.
  virtual IoResult<> check(bool cancelled) const = 0;
  // Asked last.
  virtual IoResult<> check_progress(Instant now) const = 0;
  // So many bytes have arrived.
  virtual IoResult<> received(std::uint64_t bytes, Instant now) const = 0;
};

// How long a blocking operation may take and who can end it early. It never starts anew; the
// functions that narrow it return copies, which share all flags.
class Deadline {
 public:
  explicit Deadline(std::chrono::nanoseconds limit, Cancellation cancellation = {});
  // The same with the start given, for callers with a clock of their own.
  Deadline(Instant start, std::chrono::nanoseconds limit, Cancellation cancellation);

  IoResult<> check() const { return check_at(std::chrono::steady_clock::now()); }
  IoResult<> check_at(Instant now) const;
  // What a cancelled operation fails with.
  static IoResult<> unless_cancelled(bool cancelled);

  Instant expires_at() const;
  std::chrono::nanoseconds remaining_at(Instant now) const { return elapsed(now, expires_at()); }

  // Tells the end condition, if there is one, that so many bytes have arrived.
  IoResult<> received(std::uint64_t bytes, Instant now) const;

  Deadline capped_at(Instant end) const;
  Deadline with_limit(std::chrono::nanoseconds limit) const;  // from the same start
  // Counts from `start` on and ends at `end` at the latest.
  Deadline within(Instant start, Instant end) const;
  // In place of the condition that it had.
  Deadline with_condition(std::shared_ptr<const EndCondition> condition) const;

  const Cancellation& cancellation() const { return cancellation_; }
  const std::shared_ptr<const EndCondition>& condition() const { return condition_; }

 private:
  Cancellation cancellation_;
  std::shared_ptr<const EndCondition> condition_;
  Instant start_;
  std::chrono::nanoseconds limit_;
};

}  // namespace korvane
