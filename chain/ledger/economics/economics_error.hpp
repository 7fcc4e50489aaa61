#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

namespace korvane::ledger {

enum class EconomicsError : std::uint8_t {
  invalid_height,
  non_consecutive_height,
  invalid_parameters,
  unconfigured_fund,
  invalid_mode,
  invalid_amount,
  overflow,
  fund_counter,
  fund_overdraft,
  invalid_fund_account,
  supply_mismatch,
  reward_mismatch,
};
std::string_view text(EconomicsError error);

template <class T = void>
using EconomicsResult = std::expected<T, EconomicsError>;

}  // namespace korvane::ledger
