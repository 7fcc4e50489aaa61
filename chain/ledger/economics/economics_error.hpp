#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

namespace korvane::ledger {

enum class EconomicsError : std::uint8_t {
  InvalidHeight,
  NonConsecutiveHeight,
  InvalidParameters,
  UnconfiguredFund,
  InvalidMode,
  InvalidAmount,
  Overflow,
  FundCounter,
  FundOverdraft,
  InvalidFundAccount,
  SupplyMismatch,
  RewardMismatch,
};
std::string_view text(EconomicsError error);

template <class T = void>
using Economic = std::expected<T, EconomicsError>;

}  // namespace korvane::ledger
