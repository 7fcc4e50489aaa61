#include "node/sync/header_hub/progress_runs.hpp"

#include <gtest/gtest.h>

namespace korvane::sync::progress_runs {
namespace {

TEST(ProgressRuns, OnlyWhatIsHeavierThanTheLastRecordCounts) {
  Recorder recorder("boot");
  const auto counts = [&](std::uint64_t height, std::uint64_t work) {
    return recorder.token(height, U512(work)).has_value();
  };
  EXPECT_FALSE(counts(8, 101));
  const Record record{.sequence = 5, .tip = {7, {}}, .work = U512(100), .open = true};
  recorder.publish(record);
  EXPECT_TRUE(counts(7, 101));
  EXPECT_TRUE(counts(8, 101));
  EXPECT_FALSE(counts(8, 100));
  EXPECT_FALSE(counts(9, 101));

  Record closed = record;
  closed.sequence = 6;
  closed.open = false;
  recorder.publish(closed);
  EXPECT_FALSE(counts(8, 101));
  recorder.publish(record);  // too old, so no record is in force afterwards
  EXPECT_FALSE(counts(8, 101));
  EXPECT_EQ(recorder.snapshot().find("runs")->array()->size(), 0u);
  EXPECT_TRUE(Recorder(std::nullopt).snapshot().is_null());
}

}  // namespace
}  // namespace korvane::sync::progress_runs
