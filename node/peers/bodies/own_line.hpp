#pragma once

#include <chrono>
#include <cstdint>

#include "foundation/concurrency/time/instant.hpp"

namespace korvane::peers {

// How many peers this node serves at the same time, from how much they take together. Over a fast
// line all who find a place. If this node's own line is slow, all at once would have a new block
// too late; the first of a few have it early and can pass it on. Peers who are slow themselves look
// the same. So a trial decides: all but a few leave for some seconds. If the few take as much as
// all did, the line is what is slow.
class OwnLine {
 public:
  // In a second. Whoever takes as much would hardly be served faster with fewer beside him.
  static constexpr std::uint64_t ENOUGH = std::uint64_t{1} << 19;
  static constexpr std::size_t FEW = 2;  // who stay during a trial

  explicit OwnLine(Instant now) : since_(now), last_(now) {}

  // So many bytes have arrived at a peer.
  void moved(std::uint64_t bytes, Instant now);
  // While so many are being served. Whether this has changed what is known of the line.
  bool look(Instant now, std::uint64_t served);
  // If many are served and all are slow, the line may be the reason. Then it is worth a trial.
  bool may_be_slow() const;
  void try_few(Instant now, std::uint64_t served);
  // What the line was seen to carry long ago may be wrong by now.
  void forget_some() { most_ -= most_ / 4; }

  // The line is slow.
  bool serves_few() const { return state_ == State::few; }
  // It can carry much more than it does now: whoever is slow is so by himself.
  bool has_room() const {
    return state_ == State::roomy || (state_ == State::open && carries_ < most_ / 2);
  }
  std::uint64_t most() const { return most_; }  // that it carried in a second
  std::uint64_t most_places(std::uint64_t parallelism) const;
  // That so many bytes take, if the line is too slow for all; otherwise none.
  std::chrono::seconds time_for(std::uint64_t bytes, std::uint64_t parallelism) const;

 private:
  enum class State : std::uint8_t {
    open,
    trial,
    roomy,  // a trial has shown it
    few,
  };
  void measure_from(Instant now);
  void leave_out_pause(Instant now);

  State state_ = State::open;
  std::uint64_t carries_ = 0;  // in a second, of late
  std::uint64_t most_ = 0;
  Instant trial_begun_, roomy_until_;
  std::uint64_t carried_before_ = 0;  // in a second,
  std::uint64_t served_before_ = 0;   // by so many
  Instant since_;
  std::uint64_t bytes_ = 0;  // since then
  bool measured_ = false;    // the time before that, without a pause
  Instant last_;
};

}  // namespace korvane::peers
