#include "node/runtime/service/status_observations.hpp"

#include <gtest/gtest.h>

#include "foundation/values/json/json.hpp"

namespace korvane::runtime {
namespace {

TEST(StatusObservations, LosesItsOldestEntriesFirst) {
  JsonArray rounds;
  for (unsigned i = 0; i < 10; ++i) rounds.push_back(std::string(100, static_cast<char>('a' + i)));
  JsonObject observation{{"connections", 3u}, {"rounds", std::move(rounds)}};
  bound_observation(observation, "rounds", 400);
  const JsonValue bounded = observation;
  EXPECT_LT(to_json(bounded).size(), 400);
  EXPECT_EQ(bounded.find("omitted_by_byte_limit")->u64(), 7);
  EXPECT_EQ(bounded.find("rounds")->array()->front().text(), std::string(100, 'h'));
  EXPECT_EQ(bounded.find("detail_unavailable"), nullptr);
}

TEST(StatusObservations, LosesItsDetailsIfNothingElseHelps) {
  JsonObject observation{{"connections", std::string(500, 'c')}, {"rounds", JsonArray()}};
  bound_observation(observation, "rounds", 400);
  EXPECT_EQ(to_json(sort_keys(observation)),
            R"({"detail_unavailable":"byte_limit","omitted_by_byte_limit":0,"rounds":[]})");
}

}  // namespace
}  // namespace korvane::runtime
