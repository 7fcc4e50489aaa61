#include "chain/ledger/economics/fund_ledger.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/testing/economy.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {
namespace {

constexpr std::uint64_t MONTH = 8766;
const Id FUND_NETWORK{{1}};
const FundAllocation ALONE = FundAllocation::new_bps({10000}, 0).value();

FundLedger empty(const FundAllocation& allocation = ALONE) {
  return FundLedger::create(FUND_NETWORK, allocation).value();
}

void advance(FundLedger& ledger, std::uint64_t height, std::uint64_t subsidy) {
  while (ledger.height() < height) ASSERT_TRUE(ledger.advance(ledger.height() + 1, subsidy));
}

void change(Bytes& bytes, std::size_t offset, std::uint64_t difference) {
  store_le(bytes.data() + offset, load_le<std::uint64_t>(bytes.data() + offset) + difference);
}

}  // namespace

TEST(FundLedger, HasTheKnownComponentAndReadsItBack) {
  Economy economy = Economy::genesis();
  ASSERT_TRUE(economy.advance_to(KNOWN_FUND_HEIGHT));
  const FundLedger& fund = economy.fund;
  const Bytes bytes = fund.canonical_component_bytes();
  EXPECT_EQ(bytes.size(), KNOWN_FUND.bytes);
  EXPECT_EQ(to_hex(crypto::blake3(bytes)), KNOWN_FUND.hash);
  EXPECT_EQ(FundLedger::decode_component(bytes, fund.network(), fund.allocation()), fund);
}

// One credit of 101 atoms, followed through its four years.
TEST(FundLedger, UnlocksACreditInAllItsSteps) {
  FundLedger ledger = empty();
  ASSERT_TRUE(ledger.advance(1, 1010));
  advance(ledger, 24, 0);
  EXPECT_TRUE(ledger.balances()[0].direct_released == 0);
  advance(ledger, 25, 0);
  EXPECT_TRUE(ledger.balances()[0].direct_released == 50);
  U128 before = 0;
  for (std::uint64_t step = 1; step <= 48; ++step) {
    advance(ledger, step * MONTH, 0);
    EXPECT_TRUE(ledger.balances()[0].monthly_released == before) << step;
    ASSERT_EQ(ledger.cohorts().size(), 1u);
    advance(ledger, step * MONTH + 1, 0);
    before += step % 16 == 0 ? 2u : 1u;
    EXPECT_TRUE(ledger.balances()[0].monthly_released == before) << step;
  }
  EXPECT_TRUE(before == 51);
  EXPECT_TRUE(ledger.cohorts().empty());
}

TEST(FundLedger, JoinsEqualCreditsAndDropsTheOldestHeight) {
  FundLedger ledger = empty();
  advance(ledger, 3, 1000);
  advance(ledger, 4, 2000);
  advance(ledger, 5, 0);
  advance(ledger, 6, 2000);
  EXPECT_EQ(ledger.cohorts(),
            (std::vector<FundCohort>{{1, 3, {100}}, {4, 4, {200}}, {6, 6, {200}}}));
  advance(ledger, 48 * MONTH + 2, 0);
  EXPECT_EQ(ledger.cohorts().front(), (FundCohort{3, 3, {100}}));
  advance(ledger, 48 * MONTH + 3, 0);
  EXPECT_EQ(ledger.cohorts().front(), (FundCohort{4, 4, {200}}));

  const FundLedger before = ledger;
  EXPECT_EQ(ledger.advance(ledger.height() + 2, 0).error().text,
            "fund height must advance exactly one block");
  EXPECT_EQ(ledger, before);
}

TEST(FundLedger, SpendsWhatIsUnlockedAndNoMore) {
  FundLedger ledger = empty();
  advance(ledger, 25, 1010);  // 50 atoms are unlocked
  const struct {
    std::uint8_t member;
    U128 amount;
    std::uint64_t counter;
    std::string error;
  } cases[] = {
      {1, 1, 0, "unknown fund member"},
      {0, 0, 0, "fund amount or next counter invalid"},
      {0, 1, 1, "fund amount or next counter invalid"},
      {0, 51, 0, "fund claim exceeds unlocked unspent entitlement"},
      {0, 20, 0, ""},
      {0, 20, 0, "fund amount or next counter invalid"},
      {0, 31, 1, "fund claim exceeds unlocked unspent entitlement"},
      {0, ~U128{0}, 1, "fund claim exceeds unlocked unspent entitlement"},
      {0, 30, 1, ""},
      {0, 1, 2, "fund claim exceeds unlocked unspent entitlement"},
  };
  for (const auto& [member, amount, counter, error] : cases) {
    const FundLedger before = ledger;
    const auto result = ledger.spend(member, amount, counter);
    EXPECT_EQ(result ? "" : result.error().text, error);
    EXPECT_EQ(ledger == before, !result);
  }
  const Bytes bytes = ledger.canonical_component_bytes();
  EXPECT_EQ(FundLedger::decode_component(bytes, FUND_NETWORK, ALONE), ledger);
}

TEST(FundLedger, RefusesDamagedComponents) {
  FundLedger ledger = empty();
  advance(ledger, 25, 1010);
  ASSERT_TRUE(ledger.spend(0, 20, 0));
  advance(ledger, 26, 2020);
  const Bytes good = ledger.canonical_component_bytes();
  // Where the member's record and the two cohorts of 24 bytes begin.
  constexpr std::size_t MEMBER = 92, COHORTS = 184;
  ASSERT_EQ(good.size(), COHORTS + 48);
  const struct {
    std::string damage, error;
    std::function<void(Bytes&)> apply;
  } cases[] = {
      {"nothing", "truncated fund component", [](Bytes& bytes) { bytes.clear(); }},
      {"other split", "fund component version mismatch", [](Bytes& bytes) { bytes[7] = '2'; }},
      {"other network", "fund component network mismatch", [](Bytes& bytes) { bytes[8] = 2; }},
      {"other delay", "fund fixed release schedule mismatch", [](Bytes& bytes) { bytes[48] = 1; }},
      {"no members", "fund member count exceeds bound", [](Bytes& bytes) { bytes[88] = 0; }},
      {"33 members", "fund member count exceeds bound", [](Bytes& bytes) { bytes[88] = 33; }},
      {"other share", "fund immutable allocation mismatch", [](Bytes& bytes) { bytes[90] = 1; }},
      {"one byte more", "fund cohort count or remaining length invalid",
       [](Bytes& bytes) { bytes.push_back(0); }},
      {"count of 2^32 − 1", "fund cohort count or remaining length invalid",
       [](Bytes& bytes) { std::fill_n(bytes.begin() + COHORTS - 4, 4, std::uint8_t{0xff}); }},
      {"later cohort than now", "fund cohort context invalid",
       [](Bytes& bytes) { change(bytes, COHORTS + 24 + 8, 1); }},
      {"height 0", "fund cohort context invalid", [](Bytes& bytes) { bytes[COHORTS] = 0; }},
      {"overlap", "fund cohorts overlap or are not maximally compressed",
       [](Bytes& bytes) { change(bytes, COHORTS + 8, 1); }},
      {"neighbours alike", "fund cohorts overlap or are not maximally compressed",
       [](Bytes& bytes) { bytes[COHORTS + 24 + 16] = 101; }},
      {"released twice over", "economic accounting overflow",
       [](Bytes& bytes) { std::fill_n(bytes.begin() + MEMBER + 16, 32, std::uint8_t{0xff}); }},
      {"spent without claim", "fund balance or counter invariant invalid",
       [](Bytes& bytes) { bytes[MEMBER + 64] = 0; }},
      {"more spent than unlocked", "fund balance or counter invariant invalid",
       [](Bytes& bytes) { change(bytes, MEMBER + 48, 100); }},
      {"released too early", "fund outstanding schedule differs from locked entitlement",
       [](Bytes& bytes) { change(bytes, MEMBER + 16, 1); }},
      {"credited to nobody", "fund aggregate entitlement differs from member totals",
       [](Bytes& bytes) { change(bytes, 72, 1); }},
  };
  for (const auto& [damage, error, apply] : cases) {
    Bytes bytes = good;
    apply(bytes);
    const auto result = FundLedger::decode_component(bytes, FUND_NETWORK, ALONE);
    EXPECT_EQ(result ? "" : result.error().text, error) << damage;
  }
}

}  // namespace korvane::ledger
