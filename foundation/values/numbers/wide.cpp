#include "foundation/values/numbers/wide.hpp"

#include <bit>

#include "foundation/values/bytes/endian.hpp"

namespace korvane {

template <std::size_t LIMBS>
WideUnsigned<LIMBS> WideUnsigned<LIMBS>::from_le(const FixedBytes<BYTES>& bytes) {
  WideUnsigned result;
  for (std::size_t i = 0; i < LIMBS; ++i)
    result.limbs[i] = load_le<std::uint64_t>(bytes.data() + 8 * i);
  return result;
}

template <std::size_t LIMBS>
WideUnsigned<LIMBS> WideUnsigned<LIMBS>::from_be(const FixedBytes<BYTES>& bytes) {
  WideUnsigned result;
  for (std::size_t i = 0; i < LIMBS; ++i)
    result.limbs[LIMBS - 1 - i] = load_be<std::uint64_t>(bytes.data() + 8 * i);
  return result;
}

template <std::size_t LIMBS>
auto WideUnsigned<LIMBS>::to_le() const -> FixedBytes<BYTES> {
  FixedBytes<BYTES> bytes;
  for (std::size_t i = 0; i < LIMBS; ++i) store_le(bytes.data() + 8 * i, limbs[i]);
  return bytes;
}

template <std::size_t LIMBS>
auto WideUnsigned<LIMBS>::to_be() const -> FixedBytes<BYTES> {
  FixedBytes<BYTES> bytes;
  for (std::size_t i = 0; i < LIMBS; ++i) store_be(bytes.data() + 8 * i, limbs[LIMBS - 1 - i]);
  return bytes;
}

template <std::size_t LIMBS>
unsigned WideUnsigned<LIMBS>::bit_length() const {
  for (std::size_t i = LIMBS; i-- > 0;) {
    if (limbs[i] != 0)
      return static_cast<unsigned>(64 * i) + static_cast<unsigned>(std::bit_width(limbs[i]));
  }
  return 0;
}

template <std::size_t LIMBS>
std::strong_ordering WideUnsigned<LIMBS>::operator<=>(const WideUnsigned& other) const {
  for (std::size_t i = LIMBS; i-- > 0;) {
    if (limbs[i] != other.limbs[i]) return limbs[i] <=> other.limbs[i];
  }
  return std::strong_ordering::equal;
}

template <std::size_t LIMBS>
WideUnsigned<LIMBS> WideUnsigned<LIMBS>::operator<<(unsigned bits) const {
  WideUnsigned result;
  const std::size_t skip = bits / 64;
  const unsigned shift = bits % 64;
  for (std::size_t i = skip; i < LIMBS; ++i) {
    result.limbs[i] = limbs[i - skip] << shift;
    if (shift != 0 && i > skip) result.limbs[i] |= limbs[i - skip - 1] >> (64 - shift);
  }
  return result;
}

template <std::size_t LIMBS>
WideUnsigned<LIMBS> WideUnsigned<LIMBS>::operator>>(unsigned bits) const {
  WideUnsigned result;
  const std::size_t skip = bits / 64;
  const unsigned shift = bits % 64;
  for (std::size_t i = 0; i + skip < LIMBS; ++i) {
    result.limbs[i] = limbs[i + skip] >> shift;
    if (shift != 0 && i + skip + 1 < LIMBS) result.limbs[i] |= limbs[i + skip + 1] << (64 - shift);
  }
  return result;
}

template <std::size_t LIMBS>
std::optional<WideUnsigned<LIMBS>> checked_add(const WideUnsigned<LIMBS>& a,
                                               const WideUnsigned<LIMBS>& b) {
  WideUnsigned<LIMBS> sum;
  U128 carry = 0;
  for (std::size_t i = 0; i < LIMBS; ++i) {
    carry += U128{a.limbs[i]} + b.limbs[i];
    sum.limbs[i] = static_cast<std::uint64_t>(carry);
    carry >>= 64;
  }
  if (carry != 0) return std::nullopt;
  return sum;
}

template <std::size_t LIMBS>
std::optional<WideUnsigned<LIMBS>> checked_sub(const WideUnsigned<LIMBS>& a,
                                               const WideUnsigned<LIMBS>& b) {
  WideUnsigned<LIMBS> difference;
  bool borrow = false;
  for (std::size_t i = 0; i < LIMBS; ++i) {
    const U128 taken = U128{b.limbs[i]} + borrow;
    borrow = a.limbs[i] < taken;
    difference.limbs[i] = static_cast<std::uint64_t>(a.limbs[i] - taken);
  }
  if (borrow) return std::nullopt;
  return difference;
}

template <std::size_t LIMBS>
std::optional<WideUnsigned<LIMBS>> checked_mul(const WideUnsigned<LIMBS>& a, std::uint64_t b) {
  WideUnsigned<LIMBS> product;
  U128 carry = 0;
  for (std::size_t i = 0; i < LIMBS; ++i) {
    carry += U128{a.limbs[i]} * b;
    product.limbs[i] = static_cast<std::uint64_t>(carry);
    carry >>= 64;
  }
  if (carry != 0) return std::nullopt;
  return product;
}

template <std::size_t LIMBS>
auto WideUnsigned<LIMBS>::divided_by(const WideUnsigned& divisor) const -> Division {
  KORVANE_REQUIRE(!divisor.is_zero(), "division by zero");
  Division result{{}, *this};
  // Finds one bit of the quotient at a time. This is fast enough: a few microseconds at most, and
  // divisions are rare.
  const unsigned own = bit_length(), other = divisor.bit_length();
  if (own < other) return result;
  for (unsigned bit = own - other + 1; bit-- > 0;) {
    if (const auto rest = checked_sub(result.remainder, divisor << bit)) {
      result.remainder = *rest;
      result.quotient.limbs[bit / 64] |= std::uint64_t{1} << bit % 64;
    }
  }
  return result;
}

#define KORVANE_INSTANTIATE(LIMBS)                                                     \
  template struct WideUnsigned<LIMBS>;                                                 \
  template std::optional<WideUnsigned<LIMBS>> checked_add(const WideUnsigned<LIMBS>&,  \
                                                          const WideUnsigned<LIMBS>&); \
  template std::optional<WideUnsigned<LIMBS>> checked_sub(const WideUnsigned<LIMBS>&,  \
                                                          const WideUnsigned<LIMBS>&); \
  template std::optional<WideUnsigned<LIMBS>> checked_mul(const WideUnsigned<LIMBS>&,  \
                                                          std::uint64_t);
KORVANE_INSTANTIATE(4)
KORVANE_INSTANTIATE(8)
#undef KORVANE_INSTANTIATE

}  // namespace korvane
