#include "chain/ledger/economics/economic_state.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/testing/economy.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {
namespace {

using Parts = EconomicState::Parts;

Result<EconomicState> decode(const Parts& parts, const Id& network, std::uint64_t height) {
  return EconomicState::from_components(network, height, {parts[0], parts[1], parts[2]});
}

void add_at(Bytes& bytes, std::size_t offset, std::uint64_t more) {
  store_le(bytes.data() + offset, load_le<std::uint64_t>(bytes.data() + offset) + more);
}

}  // namespace

TEST(EconomicState, HasTheKnownComponentsAndReadsThemBack) {
  Economy economy = Economy::genesis();
  ASSERT_TRUE(economy.advance_to(KNOWN_ECONOMY_HEIGHT));
  const Parts parts = economy.state.component_bytes();
  for (std::size_t i = 0; i < parts.size(); ++i) {
    EXPECT_EQ(parts[i].size(), KNOWN_ECONOMY[i].bytes);
    EXPECT_EQ(to_hex(crypto::blake3(parts[i])), KNOWN_ECONOMY[i].hash) << KNOWN_ECONOMY[i].name;
  }
  EXPECT_EQ(decode(parts, economy.state.network(), KNOWN_ECONOMY_HEIGHT), economy.state);

  // Long enough for unlocked rewards to be dropped in bulk.
  constexpr std::uint64_t LATER = 55000;
  ASSERT_TRUE(economy.advance_to(LATER));
  EXPECT_EQ(decode(economy.state.component_bytes(), economy.state.network(), LATER), economy.state);
}

TEST(EconomicState, UnlocksRewardsAtTheirHeight) {
  Economy economy = Economy::genesis();
  ASSERT_TRUE(economy.advance_to(1));
  EXPECT_EQ(economy.state.unlock_schedule().entries(), (std::vector<Unlock>{{25, 2214927248}}));
  ASSERT_TRUE(economy.advance_to(24));
  const U128 locked = economy.state.totals().locked_reward_atoms;
  const auto [next, rewards] =
      economy.state.prepare(25, RewardMode::voyager, economy.fund.allocation()).value();
  EXPECT_EQ(next.unlock_schedule().entries().front().height, 26u);
  EXPECT_TRUE(next.totals().locked_reward_atoms == locked - 2214927248 + rewards.notes[0].amount);

  for (const std::uint64_t height : {24u, 26u}) {
    const auto refused =
        economy.state.prepare(height, RewardMode::voyager, economy.fund.allocation());
    EXPECT_EQ(refused.error().text, "nonconsecutive economic height");
  }
  EXPECT_EQ(economy.state.verify_fund_entitlement(economy.fund.credited_total() + 1).error().text,
            "fund entitlement differs from subsidy credits");
}

TEST(EconomicState, RefusesDamagedComponents) {
  Economy economy = Economy::genesis();
  const Id network = economy.state.network();
  const Parts genesis = economy.state.component_bytes();
  ASSERT_TRUE(economy.advance_to(2));  // unlocks at 25, 26, 52562, 105122, 157682, 210242
  const Parts good = economy.state.component_bytes();
  constexpr std::size_t FIRST = 66, SECOND = 90, LAST = 66 + 5 * 24;
  const struct {
    std::string damage, error;
    std::function<void(Parts&)> apply;
  } cases[] = {
      {"longer pool", "invalid bounded economic component length",
       [](Parts& parts) { parts[0].push_back(0); }},
      {"other parts' order", "invalid bounded economic component length",
       [](Parts& parts) { std::swap(parts[0], parts[1]); }},
      {"other version", "economic component network or height differs",
       [](Parts& parts) { parts[2][4] = 2; }},
      {"other height", "economic component network or height differs",
       [](Parts& parts) { parts[1][38] = 3; }},
      {"count above length", "invalid bounded unlock schedule count",
       [](Parts& parts) { add_at(parts[2], 62, 1); }},
      {"length above count", "invalid bounded unlock schedule count",
       [](Parts& parts) { parts[2].resize(parts[2].size() + 24); }},
      {"same height twice", "noncanonical unlock schedule ordering",
       [](Parts& parts) { parts[2][SECOND] = 25; }},
      {"atom in the pool", "invalid subsidy conservation or schedule bounds",
       [](Parts& parts) { add_at(parts[0], 46, 1); }},
      {"counters that wrap", "supply counter overflow",
       [](Parts& parts) { std::fill_n(parts[1].begin() + 62, 32, std::uint8_t{0xff}); }},
      {"unlock in the past", "invalid future unlock schedule",
       [](Parts& parts) { parts[2][FIRST] = 2; }},
      {"unlock too far ahead", "invalid future unlock schedule",
       [](Parts& parts) { add_at(parts[2], LAST, 1); }},
      {"empty unlock", "invalid future unlock schedule",
       [](Parts& parts) { std::fill_n(parts[2].begin() + FIRST + 8, 16, std::uint8_t{0}); }},
      {"unlocks that wrap", "unlock schedule sum overflow",
       [](Parts& parts) { std::fill_n(parts[2].begin() + FIRST + 8, 16, std::uint8_t{0xff}); }},
      {"atom locked for nobody", "locked subsidy or genesis state differs",
       [](Parts& parts) { add_at(parts[2], FIRST + 8, 1); }},
  };
  for (const auto& [damage, error, apply] : cases) {
    Parts parts = good;
    apply(parts);
    const auto result = decode(parts, network, 2);
    EXPECT_EQ(result ? "" : result.error().text, error) << damage;
  }
  EXPECT_EQ(decode(good, {}, 2).error().text, "invalid economic network binding");

  // Money that no block has issued.
  Parts early = genesis;
  add_at(early[0], 46, 1);
  add_at(early[1], 46, 1);
  EXPECT_EQ(decode(early, network, 0).error().text, "locked subsidy or genesis state differs");
}

}  // namespace korvane::ledger
