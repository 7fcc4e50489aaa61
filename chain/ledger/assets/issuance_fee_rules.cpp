#include "chain/ledger/assets/issuance_fee_rules.hpp"

namespace korvane::ledger {

Result<> check_fixed_issuance_config(const GovernanceState& state, const Config& config) {
  const bool revised = config.fund_allocation && config.fund_allocation->revised_split();
  if (state.issuance_fee_is_fixed() != revised) {
    return fail("issuance fee policy differs from sealed economic rules");
  }
  if (revised && config.issuance &&
      state.issuance_fee_destination().owner().to_bytes() != config.issuance->fee_owner) {
    return fail("fixed issuance fee owner differs from genesis");
  }
  return {};
}

Result<> check_fixed_issuance_genesis(const GovernanceState& state,
                                      const GovernanceState& genesis) {
  if (genesis.issuance_fee_is_fixed() &&
      (!state.issuance_fee_is_fixed() ||
       state.issuance_fee_destination() != genesis.issuance_fee_destination())) {
    return fail("fixed issuance fee destination differs from genesis");
  }
  return {};
}

}  // namespace korvane::ledger
