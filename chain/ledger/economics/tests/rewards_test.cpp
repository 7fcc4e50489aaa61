#include <gtest/gtest.h>

#include "chain/ledger/economics/economics_ledger.hpp"
#include "chain/ledger/economics/subsidy.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

const FundAllocation HALVES = FundAllocation::new_bps({5000, 5000}, 1).value();

std::vector<std::uint64_t> amounts(const RewardAllocation& allocation) {
  std::vector<std::uint64_t> result;
  for (const RewardNote& note : allocation.notes) result.push_back(note.amount);
  return result;
}

}  // namespace

TEST(Subsidy, ShrinksEveryTwoWeeksDownToItsFloor) {
  const struct {
    std::uint64_t height, subsidy, base_fee;
  } cases[] = {
      {1, 3394524515, 339452},     {4032, 3394524515, 339452},
      {4033, 3373372441, 337337},  {210240, 2452543924, 245254},
      {1000000, 720350786, 72035}, {2274048, 100560367, 10056},
      {2274049, 100000000, 10000}, {~std::uint64_t{0}, 100000000, 10000},
  };
  for (const auto& [height, subsidy, fee] : cases) {
    EXPECT_EQ(block_subsidy(height), subsidy) << height;
    EXPECT_EQ(base_fee(height), fee) << height;
    EXPECT_EQ(fee_base(height), subsidy / 1000) << height;
  }
  EXPECT_EQ(base_fee(0), 339452u);
  EXPECT_EQ(refusal(fee_base(0)), "subsidy requires a positive block height");
}

TEST(FundAllocation, DividesAllAndRefusesWhatDoesNotAddUp) {
  EXPECT_EQ(HALVES.credits(3394524515), (std::vector<std::uint64_t>{169726225, 169726226}));
  EXPECT_EQ(HALVES.with_revised_split().credits(3394524515),
            (std::vector<std::uint64_t>{203671470, 203671471}));
  const struct {
    std::vector<std::uint16_t> shares;
    std::uint8_t remainder_member;
  } refused[] = {{{}, 0},
                 {{10000}, 1},
                 {{10000, 0}, 0},
                 {{5000, 4999}, 0},
                 {{5000, 5001}, 0},
                 {{65535, 10001}, 0},  // the sum is 10000 in 16 bits
                 {std::vector<std::uint16_t>(33, 303), 0}};
  for (const auto& [shares, remainder_member] : refused) {
    EXPECT_FALSE(FundAllocation::new_bps(shares, remainder_member)) << shares.size();
  }
}

TEST(Reward, SplitsTheFirstSubsidyAsPublished) {
  const FundAllocation revised = HALVES.with_revised_split();
  const struct {
    FundAllocation allocation;
    RewardMode mode;
    std::uint64_t miner_share, burn, next_pool;
    std::vector<std::uint64_t> notes;
  } cases[] = {
      {HALVES, RewardMode::voyager, 2953236329, 147661816, 692483000, {2214927248}},
      {HALVES,
       RewardMode::holder,
       2953236329,
       0,
       101835735,
       {1771941801, 295323632, 295323632, 295323632, 295323632}},
      {revised, RewardMode::voyager, 2885345839, 144267291, 678904902, {2164009381}},
      {revised,
       RewardMode::holder,
       2885345839,
       0,
       101835735,
       {1731207507, 288534583, 288534583, 288534583, 288534583}},
  };
  for (const auto& expected : cases) {
    const auto result = allocate_reward({}, expected.allocation, 1, expected.mode, 3394524515, 0);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->miner_share, expected.miner_share);
    EXPECT_EQ(result->burn, expected.burn);
    EXPECT_TRUE(result->next_pool == expected.next_pool);
    EXPECT_EQ(amounts(*result), expected.notes);
    EXPECT_EQ(result->notes.front().unlock_height, 25u);
    if (expected.mode == RewardMode::holder) {
      EXPECT_EQ(result->notes.back(), (RewardNote{expected.notes[4], 210241, 4}));
    }
  }
}

TEST(Reward, IsRefusedBeforeANumberOverflows) {
  using enum EconomicsError;
  const U128 full_pool = U128{4032} << 64;
  const U128 all = ~U128{0};
  EconomicsParams early;
  early.unlock_offsets[0] = 24;
  const struct {
    EconomicsParams params;
    std::uint64_t height;
    RewardMode mode;
    U128 pool;
    std::string_view error;
  } cases[] = {
      {early, 0, RewardMode::holder, 0, text(invalid_parameters)},
      {{}, 0, RewardMode::holder, 0, text(invalid_height)},
      {{}, 1, RewardMode::holder, full_pool, text(overflow)},
      {{}, 1, RewardMode::holder, full_pool - 1, text(overflow)},  // the immediate note overflows
      {{}, 1, RewardMode::holder, full_pool - (U128{4032} << 32), ""},
      {{}, 1, RewardMode::voyager, full_pool, ""},
      {{}, 1, RewardMode::voyager, all, text(overflow)},
      {{}, 1, RewardMode::voyager, all - 590647265, text(overflow)},  // the contribution overflows
      {{}, ~std::uint64_t{0} - 24, RewardMode::voyager, 0, ""},
      {{}, ~std::uint64_t{0} - 23, RewardMode::voyager, 0, text(overflow)},
      {{}, ~std::uint64_t{0} - 24, RewardMode::holder, 0, text(overflow)},
  };
  for (const auto& [params, height, mode, pool, error] : cases) {
    EXPECT_EQ(refusal(allocate_reward(params, HALVES, height, mode, 3394524515, pool)), error)
        << height << name(mode);
  }
  // No atom is lost if the parts round down to zero.
  const auto small = allocate_reward({}, HALVES, 1, RewardMode::holder, 9, 0);
  EXPECT_EQ(amounts(small.value()), (std::vector<std::uint64_t>{9, 0, 0, 0, 0}));
}

TEST(Reward, ModesHaveOneSpelling) {
  for (const RewardMode mode : {RewardMode::voyager, RewardMode::holder}) {
    EXPECT_EQ(reward_mode_from_name(name(mode)), mode);
  }
  for (const auto* refused : {"Holder", "holder ", "VOYAGER", ""}) {
    EXPECT_EQ(refusal(reward_mode_from_name(refused)), "unknown reward mode");
  }
}

TEST(EconomicsLedger, EncodesTheGenesisOfTheEconomy) {
  const EconomicsParams params;
  EXPECT_EQ(to_hex(params.canonical_bytes()),
            "1800000000000000"
            "50cd000000000000a09a010000000000f06702000000000040350300000000002001000000000000"
            "b505000000000000");
  auto ledger = EconomicsLedger::create(params).value();
  const std::string start =
      to_hex(params.canonical_bytes()) + "0000000000000000" + "635554ca00000000";
  EXPECT_EQ(to_hex(ledger.encode()), "0300" + start + "00" + std::string(2 * (80 + 2 + 16), '0'));

  auto with_fund = std::move(ledger).with_fund_allocation(HALVES.with_revised_split()).value();
  EXPECT_EQ(to_hex(with_fund.encode()), "0400" + start + "01" + "02000100" + "88138813" +
                                            std::string(160, '0') + "0200" +
                                            std::string(2 * (2 * 72 + 16), '0'));
  EXPECT_FALSE(std::move(with_fund).with_fund_allocation(HALVES));
}

}  // namespace korvane::ledger
