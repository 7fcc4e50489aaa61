#include "chain/ledger/headers/difficulty.hpp"

#include <algorithm>

#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::ledger {

namespace {

constexpr std::uint64_t ONE = 65536;  // 1.0, as exponent and as factor
constexpr U128 MOST_SHIFTS = 255;

U512 wide(const WorkTarget& target) { return *U256::from_be(target).resized<8>(); }

// 2^(fraction / 65536) · 65536 by a polynomial, for fractions below 65536.
constexpr std::uint64_t power_of_two(std::uint64_t fraction) {
  return ONE + (45426 * fraction >> 16) + (15746 * fraction * fraction >> 32) +
         (3643 * fraction * fraction * fraction >> 48);
}
static_assert(power_of_two(32768) == 92640 && power_of_two(65535) == 130348);

}  // namespace

U512 block_work(const WorkTarget& target) {
  const U512 divisor = *checked_add(wide(target), U512(1));  // 257 bits for the greatest target
  return (U512(1) << 256).divided_by(divisor).quotient;
}

WorkTarget asert_target_with_half_life(const WorkTarget& anchor_target,
                                       std::uint64_t anchor_timestamp, std::uint64_t spacing,
                                       std::uint64_t blocks_since_anchor,
                                       std::uint64_t parent_timestamp, bool short_half_life) {
  if (blocks_since_anchor == 0) return anchor_target;

  // How late or early the parent is, as sign and magnitude: all numbers fit 128 bits for any
  // arguments.
  const U128 ideal = U128{spacing} * blocks_since_anchor + anchor_timestamp;
  const bool late = parent_timestamp >= ideal;
  const U128 distance = late ? parent_timestamp - ideal : ideal - parent_timestamp;

  // The exponent, in units of 1 / 65536, is (distance · 65536 / half-life), rounded toward zero.
  const std::uint64_t period = half_life(short_half_life);
  U128 shifts = distance / period;
  auto fraction = static_cast<std::uint64_t>(distance % period) * ONE / period;
  if (!late && fraction != 0) {  // −(shifts + fraction) = −(shifts + 1) + (1 − fraction)
    ++shifts;
    fraction = ONE - fraction;
  }

  U512 value = *checked_mul(wide(anchor_target), power_of_two(fraction)) >> 16;
  const auto steps = static_cast<unsigned>(std::min(shifts, MOST_SHIFTS));
  value = late ? value << steps : value >> steps;  // below 2^512: the factor is below 2

  if (value.is_zero()) value = U512(1);
  return value.resized<4>().value_or(U256::max()).to_be();
}

}  // namespace korvane::ledger
