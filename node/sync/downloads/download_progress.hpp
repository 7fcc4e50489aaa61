#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "foundation/concurrency/limits/deadline.hpp"
#include "foundation/values/json/value.hpp"
#include "node/peers/bodies/forwarding.hpp"

namespace korvane::sync {

// How far a body has come. Who receives it reports, and the hub looks whether it still moves.
class DownloadProgress {
 public:
  static constexpr std::chrono::seconds WINDOW{20};  // in which something must arrive

  // `attempt` counts the sources that were tried for the body.
  DownloadProgress(std::uint64_t attempt, Instant now) : attempt_(attempt), started_(now) {}

  std::uint64_t attempt() const { return attempt_; }
  // Refused if it is nothing new, or comes too late: a source that has stalled stays out.
  bool received_at(std::uint64_t received, std::uint64_t total, Instant now);
  void decoded();
  // The source has said that it goes on then.
  void paused(Instant until);
  bool stalled_at(Instant now) const;
  // Others have waited, and no body has come of it.
  bool in_vain(Instant now) const;
  JsonObject diagnostic(Instant now) const;

 private:
  Instant last_sign() const { return last_progress_.value_or(started_); }
  Instant reference() const { return std::max(last_sign(), paused_until_); }

  const std::uint64_t attempt_;
  const Instant started_;
  mutable std::mutex mutex_;  // around the rest
  std::string_view phase_ = "waiting_for_body";
  std::uint64_t received_ = 0;
  std::uint64_t total_ = 0;  // 0: not known yet
  std::optional<Instant> last_progress_;
  Instant paused_until_;
};

// What the hub keeps of a download that it has handed out.
struct DownloadState {
  Cancellation cancellation;
  peers::ForwardingCandidate forwarding;
  std::shared_ptr<DownloadProgress> progress;
  Deadline deadline;
};

// The same of a body that a round fetches together with its header.
struct OrdinaryRead {
  Cancellation cancellation;
  std::weak_ptr<DownloadProgress> progress;  // gone: so is the read
  Deadline deadline;
};

}  // namespace korvane::sync
