#include "node/peers/bodies/own_line.hpp"

#include <algorithm>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::peers {

namespace {

using namespace std::chrono_literals;

constexpr auto MEASURED_EVERY = 2s;
constexpr auto PAUSE = 1s;  // in which nobody wanted anything: it says nothing about the line
constexpr auto TRIAL = 6s;  // what the others were sent last is on its way for a while
// So long the outcome of a trial holds. Strangers can make it fail, too.
constexpr auto ROOMY = 60s;
constexpr auto NOTHING_SEEN = 10s;
// No line is so slow: it would have no block out in time, whoever comes first.
constexpr std::uint64_t LEAST = std::uint64_t{1} << 16;

}  // namespace

void OwnLine::measure_from(Instant now) {
  since_ = now;
  bytes_ = 0;
}

void OwnLine::leave_out_pause(Instant now) {
  if (state_ == State::trial || elapsed(last_, now) < PAUSE) return;
  measure_from(now);
  measured_ = false;
}

void OwnLine::moved(std::uint64_t bytes, Instant now) {
  leave_out_pause(now);
  bytes_ = saturating_add(bytes_, bytes);
  last_ = std::max(last_, now);  // several threads report
}

bool OwnLine::look(Instant now, std::uint64_t served) {
  leave_out_pause(now);
  const auto time = elapsed(since_, now);
  if (time < MEASURED_EVERY) return false;
  carries_ = bytes_ / static_cast<std::uint64_t>(time / 1ms) * 1000;
  most_ = std::max(most_, carries_);
  measured_ = true;
  measure_from(now);
  const State old = state_;
  switch (state_) {
    case State::open:
      break;
    case State::trial:
      if (carries_ < carried_before_ / 2) {
        state_ = State::roomy;
        roomy_until_ = now + ROOMY;
      } else if (elapsed(trial_begun_, now) >= TRIAL) {
        // Whoever is sent a whole block cannot leave.
        const bool faster = carries_ / std::max<std::uint64_t>(served, 1) >=
                            carried_before_ / served_before_ / 4 * 5;
        state_ = faster ? State::few : State::roomy;
        roomy_until_ = now + NOTHING_SEEN;
        if (faster) most_ = carries_;
      }
      break;
    case State::roomy:
      if (now >= roomy_until_ || carries_ / 4 >= carried_before_) state_ = State::open;
      break;
    case State::few:
      // Those who are served are slow themselves, or the line is fast by now.
      if ((carries_ < most_ / 2 && served > most_ / ENOUGH) || most_ >= 8 * ENOUGH) {
        state_ = State::open;
      }
  }
  return state_ != old;
}

bool OwnLine::may_be_slow() const {
  return state_ == State::open && measured_ && carries_ >= LEAST && !has_room();
}

void OwnLine::try_few(Instant now, std::uint64_t served) {
  state_ = State::trial;
  trial_begun_ = now;
  carried_before_ = carries_;
  served_before_ = served;
  measure_from(now);
}

std::uint64_t OwnLine::most_places(std::uint64_t parallelism) const {
  if (state_ == State::trial) return std::min(parallelism, std::uint64_t{FEW});
  return state_ == State::few ? std::min(parallelism, 1 + most_ / ENOUGH) : parallelism;
}

std::chrono::seconds OwnLine::time_for(std::uint64_t bytes, std::uint64_t parallelism) const {
  if (state_ != State::few || most_ / ENOUGH >= parallelism) return 0s;
  return std::chrono::seconds(
      std::min<std::uint64_t>(bytes / std::max<std::uint64_t>(most_, 1), 60));
}

}  // namespace korvane::peers
