#include "chain/ledger/economics/economics_error.hpp"

namespace korvane::ledger {

std::string_view text(EconomicsError error) {
  switch (error) {
    case EconomicsError::invalid_height:
      return "subsidy requires a positive block height";
    case EconomicsError::non_consecutive_height:
      return "economic transition height is not consecutive";
    case EconomicsError::invalid_parameters:
      return "invalid immutable economic timing parameters";
    case EconomicsError::unconfigured_fund:
      return "development fund allocation is not configured";
    case EconomicsError::invalid_mode:
      return "unknown reward mode";
    case EconomicsError::invalid_amount:
      return "fund expenditure must be positive";
    case EconomicsError::overflow:
      return "economic accounting overflow";
    case EconomicsError::fund_counter:
      return "fund expenditure counter is not the next counter";
    case EconomicsError::fund_overdraft:
      return "fund expenditure exceeds unlocked unspent entitlement";
    case EconomicsError::invalid_fund_account:
      return "fund wallet index is not configured";
    case EconomicsError::supply_mismatch:
      return "subsidy conservation invariant failed";
    case EconomicsError::reward_mismatch:
      return "reward notes differ from the selected mode allocation";
  }
  return "";
}

}  // namespace korvane::ledger
