#include "foundation/values/numbers/decimal.hpp"

#include <algorithm>

namespace korvane {

std::string to_decimal(U128 value) {
  std::string text;
  do {
    text += static_cast<char>('0' + static_cast<int>(value % 10));
    value /= 10;
  } while (value != 0);
  std::ranges::reverse(text);
  return text;
}

template <std::size_t LIMBS>
std::string to_decimal(WideUnsigned<LIMBS> value) {
  std::string text;
  do {
    const auto [quotient, remainder] = value.divided_by(10);
    text += static_cast<char>('0' + static_cast<int>(remainder.limbs[0]));
    value = quotient;
  } while (!value.is_zero());
  std::ranges::reverse(text);
  return text;
}
template std::string to_decimal(U256);
template std::string to_decimal(U512);

std::optional<U128> u128_from_decimal(std::string_view text) {
  if (text.empty() || (text.size() > 1 && text.front() == '0')) return std::nullopt;
  U128 value = 0;
  for (const char letter : text) {
    if (letter < '0' || letter > '9') return std::nullopt;
    const auto shifted = checked_mul<U128>(value, 10);
    if (!shifted) return std::nullopt;
    const auto next = checked_add<U128>(*shifted, static_cast<unsigned>(letter - '0'));
    if (!next) return std::nullopt;
    value = *next;
  }
  return value;
}

std::optional<std::uint64_t> u64_from_decimal(std::string_view text) {
  const auto value = u128_from_decimal(text);
  if (!value || *value > std::numeric_limits<std::uint64_t>::max()) return std::nullopt;
  return static_cast<std::uint64_t>(*value);
}

}  // namespace korvane
