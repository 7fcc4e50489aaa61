#include "chain/ledger/testing/checkpoint_chain.hpp"

#include "chain/ledger/testing/development_chain.hpp"

namespace korvane::ledger {

CheckpointChain::CheckpointChain(std::uint64_t height) {
  const HeaderRules rules = development_rules();
  governance_.push_back(GovernanceState::create(governors_.genesis(rules.chain_id, {})).value());
  const SignedAction replacement =
      governors_.sign({rules.chain_id, 1, RosterReplacement{{{0, governors_.key(5)}}}});
  HeaderTip tip = HeaderTip::genesis(rules);
  std::vector<Header> headers;
  while (tip.height < height) {
    GovernanceState next = governance_.back();
    const std::uint64_t next_height = tip.height + 1;
    const std::span<const SignedAction> actions(&replacement, next_height == 2 ? 1 : 0);
    KORVANE_REQUIRE(next.apply_block(next_height, actions), "the replacement is valid");
    governance_.push_back(std::move(next));
    const Id execution =
        aggregate_descriptors(rules.chain_id, next_height, tip.id, witness(next_height).components)
            .value();
    headers.push_back(mine(rules, tip, rules.genesis_timestamp + 300 * next_height, execution, {}));
    KORVANE_REQUIRE(tip.advance(headers.back()), "a mined header has an id");
  }
  headers_.push_back(VerifiedHeaders::verify(rules, std::move(headers)).value());
}

Statement CheckpointChain::statement(std::uint64_t anchor, std::uint64_t authorization) const {
  const GovernanceState& authorizing = governance_[authorization];
  return {authorizing.network_id(),
          anchor,
          headers().id(anchor).value(),
          authorization,
          headers().id(authorization).value(),
          authorizing.roster().sequence,
          authorizing.roster().digest(authorizing.network_id())};
}

AuthorizationWitness CheckpointChain::witness(std::uint64_t authorization) const {
  AuthorizationWitness witness;
  witness.governance = governance_[authorization].canonical_component_bytes();
  for (std::uint16_t i = 0; i < COMPONENTS; ++i) {
    const auto id = static_cast<ComponentId>(i + 1);
    const ByteView bytes =
        id == ComponentId::governance ? ByteView(witness.governance) : ByteView();
    witness.components[i] = Component::from_local_encoding(id, bytes, bytes.size()).value();
  }
  return witness;
}

Certificate CheckpointChain::certificate(const Statement& statement) const {
  return {statement, {governors_.vote(statement, 1), governors_.vote(statement, 2)}};
}

}  // namespace korvane::ledger
