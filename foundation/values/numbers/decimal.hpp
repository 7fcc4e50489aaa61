#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "foundation/values/numbers/wide.hpp"

namespace korvane {

// Decimal digits without sign, separators or leading zeros. Only this form is accepted.
std::string to_decimal(U128 value);
template <std::size_t LIMBS>
std::string to_decimal(WideUnsigned<LIMBS> value);
std::optional<U128> u128_from_decimal(std::string_view text);
std::optional<std::uint64_t> u64_from_decimal(std::string_view text);

}  // namespace korvane
