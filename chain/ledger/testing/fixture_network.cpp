#include "chain/ledger/testing/fixture_network.hpp"

#include "chain/ledger/testing/development_chain.hpp"
#include "chain/proofs/testing/witnesses.hpp"

namespace korvane::ledger {

Config FixtureNetwork::rules(const FundMembers& fund) {
  Config rules = Config::development(fund.authority().network_id, 0).value();
  rules.fund_keys = fund.fund_keys();
  rules.fund_allocation = FundAllocation::new_bps({5000, 5000}, 1).value();
  rules.issuance = IssuanceConfig{proofs::digest_from(1).to_bytes(), 256, 4};
  return rules;
}

FixtureNetwork::FixtureNetwork(bool reduced_minimum)
    : fund(development_rules().chain_id, MEMBERS),
      genesis(Genesis::seal_with_rule(
                  rules(fund),
                  GovernanceState::create(
                      governors.genesis(fund.authority().network_id, fund.destinations()))
                      .value(),
                  FeeMode::native, reduced_minimum)
                  .value()) {}

}  // namespace korvane::ledger
