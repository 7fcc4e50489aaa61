#include "chain/ledger/testing/economy.hpp"

#include "chain/ledger/economics/subsidy.hpp"
#include "chain/ledger/testing/development_chain.hpp"

namespace korvane::ledger {

Economy Economy::genesis() {
  const Id network = development_rules().chain_id;
  const FundAllocation allocation = FundAllocation::new_bps({5000, 5000}, 1).value();
  return {EconomicState::create(network).value(), FundLedger::create(network, allocation).value()};
}

Result<> Economy::advance_to(std::uint64_t height) {
  while (state.height() < height) {
    const std::uint64_t next = state.height() + 1;
    const RewardMode mode = next % 2 == 1 ? RewardMode::voyager : RewardMode::holder;
    EconomicState::Prepared prepared = KORVANE_TRY(state.prepare(next, mode, fund.allocation()));
    KORVANE_TRY(fund.advance(next, block_subsidy(next)));
    KORVANE_TRY(prepared.state.verify_fund_entitlement(fund.credited_total()));
    state = std::move(prepared.state);
  }
  return {};
}

}  // namespace korvane::ledger
