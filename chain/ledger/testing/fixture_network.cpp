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
    : FixtureNetwork(FundMembers(development_rules().chain_id, MEMBERS), reduced_minimum, false) {}

FixtureNetwork::FixtureNetwork(const std::array<proofs::PaymentAddress, MEMBERS>& fund_destinations)
    : FixtureNetwork(FundMembers(development_rules().chain_id,
                                 {fund_destinations.begin(), fund_destinations.end()}),
                     true, false) {}

FixtureNetwork FixtureNetwork::for_nodes(const Id& network_id) {
  return FixtureNetwork(FundMembers(network_id, MEMBERS), true, true);
}

FixtureNetwork FixtureNetwork::for_miners(const Id& network_id, const Work& work) {
  return FixtureNetwork(FundMembers(network_id, MEMBERS), true, true, work);
}

FixtureNetwork::FixtureNetwork(FundMembers members, bool reduced_minimum, bool short_half_life,
                               const std::optional<Work>& work)
    : fund(std::move(members)), genesis([&] {
        Config config = rules(fund);
        if (work) {
          config.development_shift = 0;
          config.engineering_fixture = false;
          config.genesis_timestamp = work->genesis_timestamp;
          config.genesis_target = work->target;
          config.iteration_count = work->randomx ? 0 : work->iterations;
          config.randomx = work->randomx;
        }
        config.short_half_life = short_half_life;
        auto governance =
            GovernanceState::create(governors.genesis(config.network_id, fund.destinations()));
        return Genesis::seal_with_rule(std::move(config), std::move(governance).value(),
                                       FeeMode::native, reduced_minimum)
            .value();
      }()) {}

}  // namespace korvane::ledger
