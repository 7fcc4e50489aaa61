#include "node/chain_store/retention/policy.hpp"

#include <gtest/gtest.h>

namespace korvane::chain_store::retention {
namespace {

TEST(RetentionClock, CreditsOnlyWhatBothClocksShow) {
  const struct {
    std::uint64_t unix_step, monotonic_step;
    bool credited;
  } cases[] = {{120, 120, true},  {118, 120, true},  {122, 120, true}, {117, 120, false},
               {123, 120, false}, {121, 121, false}, {0, 0, true}};
  for (const auto& [unix_step, monotonic_step, credited] : cases) {
    Clock clock(5);
    EXPECT_FALSE(clock.observe(1000, 50));
    EXPECT_EQ(clock.observe(1000 + unix_step, 50 + monotonic_step), credited);
    EXPECT_EQ(clock.credited_seconds(), credited ? 5 + monotonic_step : 5);
    EXPECT_FALSE(clock.observe(999, 60));
  }
}

TEST(RetentionPolicy, LetsBodiesGoBelowACheckpoint) {
  constexpr std::uint64_t NOW = 1'000'000, DAY = 86400;
  const Id block{{1}}, other{{2}};
  const Finality day_old{block, 100};
  const auto at = [&](std::uint64_t height, std::uint64_t age = 0) {
    return Moment{1000, Checkpoint{height, {}, NOW - age}, NOW, true, 100 + DAY};
  };
  Moment unclear = at(976), future = at(976), none = at(976), young = at(976);
  unclear.credited = false;
  future.unix_seconds = NOW - 1;
  none.checkpoint.reset();
  young.credited_seconds -= 1;
  using enum Decision;
  const struct {
    Policy policy;
    std::uint64_t height;
    Moment moment;
    std::optional<Finality> finality;
    Decision decision;
  } cases[] = {
      {Miner(), 1, none, {}, checkpoint_unavailable},
      {Miner(), 1, at(977), {}, checkpoint_unavailable},
      {Miner(), 1, at(0), {}, checkpoint_unavailable},
      {Miner(), 1, at(976, 64801), {}, checkpoint_stale},
      {Miner(), 1, at(976, 64800), {}, prune},
      {Miner(), 1, future, {}, clock_uncertain},
      {Miner(), 1, unclear, {}, clock_uncertain},
      {Miner(), 904, at(976), {}, prune},
      {Miner(), 905, at(976), {}, retain},
      {Miner(), 0, at(976), {}, retain},
      {Miner(), 801, at(800), {}, retain},
      {Miner{23}, 1, at(976), {}, retain},
      {Service(), 688, at(976), day_old, prune},
      {Service(), 689, at(976), day_old, retain},
      {Service(), 688, young, day_old, retain},
      {Service(), 688, at(976), {}, retain},
      {Service(), 688, at(976), Finality{other, 100}, retain},
  };
  for (const auto& [policy, height, moment, finality, decision] : cases) {
    EXPECT_EQ(decide(policy, height, block, moment, finality), decision) << height;
  }
}

}  // namespace
}  // namespace korvane::chain_store::retention
