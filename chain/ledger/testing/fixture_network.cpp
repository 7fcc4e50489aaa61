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
    : FixtureNetwork(development_rules().chain_id, reduced_minimum, false) {}

FixtureNetwork FixtureNetwork::for_nodes(const Id& network_id) {
  return FixtureNetwork(network_id, true, true);
}

FixtureNetwork::FixtureNetwork(const Id& network_id, bool reduced_minimum, bool short_half_life)
    : fund(network_id, MEMBERS), genesis([&] {
        Config config = rules(fund);
        config.short_half_life = short_half_life;
        auto governance =
            GovernanceState::create(governors.genesis(network_id, fund.destinations()));
        return Genesis::seal_with_rule(std::move(config), std::move(governance).value(),
                                       FeeMode::native, reduced_minimum)
            .value();
      }()) {}

}  // namespace korvane::ledger
