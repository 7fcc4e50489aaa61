#include "chain/ledger/economics/economics_error.hpp"

namespace korvane::ledger {

std::string_view text(EconomicsError error) {
  switch (error) {
    case EconomicsError::InvalidHeight:
      return "subsidy requires a positive block height";
    case EconomicsError::NonConsecutiveHeight:
      return "economic transition height is not consecutive";
    case EconomicsError::InvalidParameters:
      return "invalid immutable economic timing parameters";
    case EconomicsError::UnconfiguredFund:
      return "development fund allocation is not configured";
    case EconomicsError::InvalidMode:
      return "unknown reward mode";
    case EconomicsError::InvalidAmount:
      return "fund expenditure must be positive";
    case EconomicsError::Overflow:
      return "economic accounting overflow";
    case EconomicsError::FundCounter:
      return "fund expenditure counter is not the next counter";
    case EconomicsError::FundOverdraft:
      return "fund expenditure exceeds unlocked unspent entitlement";
    case EconomicsError::InvalidFundAccount:
      return "fund wallet index is not configured";
    case EconomicsError::SupplyMismatch:
      return "subsidy conservation invariant failed";
    case EconomicsError::RewardMismatch:
      return "reward notes differ from the selected mode allocation";
  }
  return "";
}

}  // namespace korvane::ledger
