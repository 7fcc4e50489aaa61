#include "chain/ledger/snapshots/genesis.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/testing/fixture_network.hpp"
#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

const FixtureNetwork& network() {
  static const FixtureNetwork network;
  return network;
}

GovernanceState governance() { return network().genesis.governance(); }

TEST(Genesis, HasOneMagicForEachKindOfRules) {
  Config short_half_life = network().genesis.rules();
  short_half_life.short_half_life = true;
  Config randomx = Config::asert_development(short_half_life.network_id, 1700000000,
                                             short_half_life.genesis_target, 1)
                       .value();
  randomx.fund_keys = short_half_life.fund_keys;
  randomx.fund_allocation = short_half_life.fund_allocation;
  randomx.short_half_life = randomx.randomx = true;
  randomx.iteration_count = 0;

  const struct {
    std::string magic;
    Config rules;
    bool reduced_minimum, checkpoint_fork_choice;
  } cases[] = {
      {"PME2GEN2", network().genesis.rules(), false, false},
      {"PME2GEN2", short_half_life, false, false},
      {"PME2POW3", network().genesis.rules(), true, false},
      {"PME2POW4", short_half_life, true, true},
      {"PME2POW5", randomx, true, true},
  };
  std::vector<Id> ids;
  for (const auto& [magic, rules, reduced_minimum, fork_choice] : cases) {
    const Genesis genesis =
        Genesis::seal_with_rule(rules, governance(), FeeMode::native, reduced_minimum).value();
    EXPECT_EQ(genesis.checkpoint_fork_choice(), fork_choice);
    Bytes bytes = genesis.encode();
    EXPECT_EQ(text_of(ByteView(bytes).first(8)), magic);
    EXPECT_EQ(Genesis::decode(bytes).value(), genesis);
    EXPECT_EQ(std::ranges::count(ids, genesis.genesis_id()), 0);
    ids.push_back(genesis.genesis_id());

    bytes[7] = bytes[7] == '4' ? '3' : '4';
    EXPECT_FALSE(Genesis::decode(bytes));
  }
  EXPECT_EQ(refusal(Genesis::seal_with_rule(randomx, governance(), FeeMode::native, false)),
            "RandomX requires the public slot and checkpoint-fork rules");
}

TEST(Genesis, IsRefusedWhenItsFileIsDamaged) {
  constexpr std::string_view unsupported =
      "unsupported internal genesis encoding, fee mode or proof profile";
  const struct {
    std::string_view text;
    std::function<void(Bytes&)> damage;
  } cases[] = {
      {unsupported, [](Bytes& b) { b.resize(62780); }},
      {unsupported, [](Bytes& b) { b.resize(193854); }},
      {unsupported, [](Bytes& b) { b[8] = 1; }},
      {unsupported, [](Bytes& b) { b[9] ^= 1; }},
      {"unsupported genesis version", [](Bytes& b) { b[7] = '6'; }},
      {"invalid engineering rule encoding", [](Bytes& b) { b[41 + 33] = 2; }},
      {"internal genesis governance length differs", [](Bytes& b) { b.push_back(0); }},
      {"governance component network mismatch", [](Bytes& b) { b[62781 + 8] ^= 1; }},
      {"noncanonical internal genesis encoding", [](Bytes& b) { b[7] = '4'; }},
  };
  for (const auto& [text, damage] : cases) {
    Bytes damaged = network().genesis.encode();
    damage(damaged);
    EXPECT_EQ(refusal(Genesis::decode(damaged)), text);
  }
}

TEST(Genesis, IsSealedOnlyWithRulesAndGovernanceThatFit) {
  const Config rules = network().genesis.rules();
  Config without_fund = rules;
  without_fund.fund_allocation.reset();
  without_fund.fund_keys.clear();
  Config one_member = rules;
  one_member.fund_allocation = FundAllocation::new_bps({10000}, 0).value();
  one_member.fund_keys.pop_back();
  GovernanceState later = governance();
  ASSERT_TRUE(later.apply_block(1, {}));

  EXPECT_EQ(refusal(Genesis::seal_with_rule(rules, governance(), FeeMode::confidential_destination,
                                            true)),
            "confidential destination profile is not qualified for internal activation");
  EXPECT_EQ(refusal(Genesis::seal_with_rule(without_fund, governance(), FeeMode::native, true)),
            "internal genesis requires fund allocation");
  for (const auto& [config, state] : {std::pair(one_member, governance()), {rules, later}}) {
    EXPECT_EQ(refusal(Genesis::seal_with_rule(config, state, FeeMode::native, true)),
              "internal genesis governance context or membership differs");
  }
}

TEST(Genesis, BindsPeersToEverythingThatWasSealed) {
  const Genesis& genesis = network().genesis;
  const auto binding = genesis.peer_binding();
  const ByteView bytes = binding;
  EXPECT_TRUE(equal(bytes.first(32), genesis.rules().network_id));
  EXPECT_TRUE(equal(bytes.subspan(32, 32), genesis.genesis_id()));

  // Another owner key leaves the network id as it is, but changes the other two parts of the
  // binding.
  GovernanceGenesis start =
      network().governors.genesis(genesis.rules().network_id, network().fund.destinations());
  start.owner_keys[0].bytes[0] ^= 1;
  const Genesis other =
      Genesis::seal_with_rule(genesis.rules(), GovernanceState::create(start).value(),
                              FeeMode::native, true)
          .value();
  const auto other_binding = other.peer_binding();
  EXPECT_TRUE(equal(ByteView(other_binding).first(32), bytes.first(32)));
  EXPECT_FALSE(equal(ByteView(other_binding).subspan(32, 32), bytes.subspan(32, 32)));
  EXPECT_FALSE(equal(ByteView(other_binding).subspan(64), bytes.subspan(64)));
}

}  // namespace
}  // namespace korvane::ledger
