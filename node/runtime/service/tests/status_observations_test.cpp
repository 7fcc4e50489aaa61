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

TEST(StatusObservations, LeaveTheStatusOnlyAsFarAsItIsTooLarge) {
  const auto kept = [](std::size_t other_bytes) {
    JsonObject status{
        {"height", 7u},
        {"mining_accounting", JsonObject{{"recent_templates", std::string(9000, 't')}}},
        {"native_accept_observation", JsonObject{{"accepted", 1u}, {"recent", JsonArray()}}},
        {"other", std::string(other_bytes, 'o')},
        {"peer_round_observation", JsonObject{{"rounds", std::string(9000, 'r')}}},
        {"sync_progress_runs", std::string(9000, 's')}};
    bound_status_observations(status);
    const JsonValue left = status;
    std::string names;
    if (left.find("peer_round_observation") != nullptr) names += "rounds ";
    if (left.find("native_accept_observation")->find("recent") != nullptr) names += "recent ";
    if (left.find("sync_progress_runs") != nullptr) names += "runs ";
    if (left.find("mining_accounting")->find("recent_templates") != nullptr) names += "templates ";
    return names + std::to_string(*left.find("height")->u64());
  };
  EXPECT_EQ(kept(30'000), "rounds recent runs templates 7");
  EXPECT_EQ(kept(40'000), "runs templates 7");
  EXPECT_EQ(kept(50'000), "templates 7");
  EXPECT_EQ(kept(60'000), "7");
}

}  // namespace
}  // namespace korvane::runtime
