#pragma once

#include <chrono>
#include <optional>

#include "foundation/concurrency/limits/cancellation.hpp"
#include "foundation/concurrency/limits/forwarding.hpp"
#include "foundation/concurrency/limits/read_progress.hpp"
#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/errors/io_error.hpp"

namespace korvane {

// How long a blocking operation may take and who can end it early. It never starts anew; the
// functions that narrow it return copies, which share all flags.
class Deadline {
 public:
  explicit Deadline(std::chrono::nanoseconds limit, Cancellation cancellation = {});
  // The same with the start given, for callers with a clock of their own.
  Deadline(Instant start, std::chrono::nanoseconds limit, Cancellation cancellation);

  IoResult<> check() const { return check_at(std::chrono::steady_clock::now()); }
  IoResult<> check_at(Instant now) const;

  Instant expires_at() const;
  std::chrono::nanoseconds remaining_at(Instant now) const { return elapsed(now, expires_at()); }

  // Tells the progress watch, if there is one, that so many bytes have arrived.
  IoResult<> received(std::uint64_t bytes, Instant now) const;

  Deadline capped_at(Instant end) const;
  Deadline with_limit(std::chrono::nanoseconds limit) const;  // from the same start
  // `received` says that the body being read has arrived by another way.
  Deadline until_body_read_complete(Cancellation received) const;
  // For one lease of a body: runs from `start`, ends with the lease at `end` at the latest, and is
  // cancelled by the lease's own flag too.
  Deadline for_body_lease(Instant start, Instant end, Cancellation lease) const;
  Deadline with_progress(ReadProgress progress, const ReadPace& pace) const;
  Deadline with_forwarding(ForwardingGuard forwarding) const;

  const Cancellation& cancellation() const { return cancellation_; }

 private:
  struct ProgressWatch {
    ReadProgress progress;
    ReadPace pace;
  };

  std::optional<Cancellation> received_;
  Cancellation cancellation_;
  std::optional<ProgressWatch> progress_;
  std::optional<Cancellation> lease_;
  std::optional<ForwardingGuard> forwarding_;
  Instant start_;
  std::chrono::nanoseconds limit_;
};

}  // namespace korvane
