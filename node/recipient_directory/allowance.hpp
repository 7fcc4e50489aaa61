#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>

#include "foundation/concurrency/time/instant.hpp"
#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::recipient_directory {

// So many bytes at once, and so many in each minute after that. Counted exactly, in parts of a byte
// of which one minute has as many as nanoseconds.
class Bucket {
 public:
  Bucket(std::uint64_t bytes, std::uint64_t bytes_per_minute, Instant now);

  bool has(std::uint64_t bytes, Instant now);
  void take(std::uint64_t bytes);

 private:
  U128 most_, left_;
  std::uint64_t rate_;
  Instant refilled_;
};

// What the directory may cost with each peer. It remembers 4096 of them, those who came last. Used
// by one thread at a time.
class TransferAllowance {
 public:
  explicit TransferAllowance(Instant now);

  // One of 12 notices in 60 seconds.
  bool notice(const Id& peer, Instant now);
  // Bytes for this peer: 512 KiB at once and 2 MiB a minute, for all together four times as much.
  bool upload(const Id& peer, std::uint64_t bytes, Instant now);

  // How far the two have come.
  struct Progress {
    std::optional<std::uint64_t> head;  // the newest that the peer has confirmed
    std::uint64_t evidence = 0;         // position of the last one that it has had
    bool more = false;                  // it has more that is new than it could give at once
    std::uint64_t same = 0;             // so many of its records are known to be those here
  };
  Progress progress(const Id& peer) const;
  void set_progress(const Id& peer, const Progress& progress);

 private:
  struct Peer {
    Bucket bytes;
    Instant seen;
    std::deque<Instant> notices;
    Progress progress;
  };
  Peer* find(const Id& peer, Instant now);  // null pointer: no room

  Bucket all_;
  std::map<Id, Peer> peers_;
};

}  // namespace korvane::recipient_directory
