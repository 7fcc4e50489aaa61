#include "node/peers/bodies/own_line.hpp"

#include <algorithm>
#include <utility>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::peers {

namespace {

using namespace std::chrono_literals;

constexpr auto MEASURED_EVERY = 4s;
constexpr auto PAUSE = 1s;  // in which nobody wanted anything: it says nothing about the line
// What the others were sent last is on its way for a while. So any moment of a trial may show that
// the few are faster now.
constexpr auto TRIAL = 6s;
constexpr auto MOMENT = 1500ms;

}  // namespace

void OwnLine::measure_from(Instant now) {
  since_ = now;
  bytes_ = bytes_of_few_ = 0;
}

void OwnLine::moved(std::uint64_t bytes, bool stays, Instant now) {
  if ((state_ == State::open || state_ == State::few) && elapsed(last_, now) >= PAUSE) {
    measure_from(now);
  }
  bytes_ = saturating_add(bytes_, bytes);
  if (stays) bytes_of_few_ = saturating_add(bytes_of_few_, bytes);
  last_ = now;
}

bool OwnLine::look(Instant now, std::size_t served) {
  const bool trial = state_ == State::before_trial || state_ == State::trial;
  if (!trial && elapsed(last_, now) >= PAUSE) measure_from(now);
  const auto time = elapsed(since_, now);
  if (time < (trial ? MOMENT : MEASURED_EVERY)) return false;
  const auto in_a_second = [time](std::uint64_t bytes) {
    return bytes / static_cast<std::uint64_t>(time / 1ms) * 1000;
  };
  const std::uint64_t few = in_a_second(bytes_of_few_);
  carries_ = in_a_second(bytes_);
  most_ = std::max(most_, carries_);
  const State old = state_;
  switch (state_) {
    case State::open:
      break;
    case State::before_trial:
      state_ = State::trial;
      trial_begun_ = now;
      few_before_ = few;
      all_before_ = carries_;
      break;
    case State::trial:
      if (few >= few_before_ / 2 * 3) {
        state_ = State::few;
        most_ = carries_;
      } else if (elapsed(trial_begun_, now) >= TRIAL) {
        state_ = State::open;
        most_ = std::max(most_, 4 * all_before_);  // so that it is not tried again at once
      }
      break;
    case State::few:
      if (carries_ < most_ / 2 && served > most_ / ENOUGH) state_ = State::open;
  }
  measure_from(now);
  return state_ != old;
}

bool OwnLine::try_few(Instant now) {
  if (state_ != State::open || has_room()) return false;
  state_ = State::before_trial;
  measure_from(now);
  return true;
}

void OwnLine::forget_some() {
  if (state_ == State::open) most_ -= most_ / 8;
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
