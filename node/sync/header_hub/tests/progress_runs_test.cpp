#include "node/sync/header_hub/progress_runs.hpp"

#include <gtest/gtest.h>

#include <new>

namespace korvane::sync::progress_runs {

// Runs out of memory while it holds the lock.
struct FailingReader {
  explicit FailingReader(const Recorder& recorder) {
    const auto state = recorder.state_.lock("");
    throw std::bad_alloc();
  }
};

namespace {

const Record CHAIN{.sequence = 5, .tip = {7, {}}, .work = U512(100), .open = true};

std::uint64_t number(const Recorder& recorder, std::string_view key) {
  return recorder.snapshot().find(key)->u64().value();
}

TEST(ProgressRuns, KeepsOnlyThoseThatBringTheCurrentChainForward) {
  Recorder recorder("boot");
  const auto counts = [&](std::uint64_t record, std::uint64_t height, std::uint64_t work) {
    const std::uint64_t before = number(recorder, "sequence");
    recorder.end({.record = record, .block = {height, {}}, .work = U512(work)});
    return number(recorder, "sequence") > before;
  };
  EXPECT_FALSE(counts(0, 8, 101));
  recorder.publish(CHAIN);
  EXPECT_TRUE(counts(5, 7, 101));
  EXPECT_TRUE(counts(5, 8, 101));
  EXPECT_FALSE(counts(5, 8, 100));
  EXPECT_FALSE(counts(5, 9, 101));
  EXPECT_FALSE(counts(4, 8, 101));
  recorder.publish(CHAIN);  // changes nothing
  EXPECT_TRUE(counts(5, 8, 101));

  Record closed = CHAIN;
  closed.sequence = 6;
  closed.open = false;
  recorder.publish(closed);
  EXPECT_FALSE(counts(6, 8, 101));
  recorder.publish(CHAIN);  // too old, so no record is in force afterwards
  EXPECT_FALSE(counts(5, 8, 101));
  EXPECT_FALSE(counts(6, 8, 101));
  EXPECT_TRUE(Recorder(std::nullopt).snapshot().is_null());
}

TEST(ProgressRuns, TellAReaderHowManyItHasMissed) {
  Recorder recorder("boot");
  recorder.publish(CHAIN);
  const auto counters = [&] {
    return std::array{number(recorder, "sequence"), number(recorder, "retained_from_sequence"),
                      number(recorder, "dropped_records")};
  };
  EXPECT_EQ(counters(), (std::array<std::uint64_t, 3>{0, 0, 0}));
  for (std::uint64_t attempt = 1; attempt <= 70; ++attempt) {
    recorder.end({.record = 5, .block = {8, {}}, .work = U512(101), .attempt = attempt});
    if (attempt == 64) {
      EXPECT_EQ(counters(), (std::array<std::uint64_t, 3>{64, 1, 0}));
    }
  }
  EXPECT_EQ(counters(), (std::array<std::uint64_t, 3>{70, 7, 6}));
  const JsonValue status = recorder.snapshot();
  std::uint64_t next = 7;
  for (const JsonValue& run : *status.find("runs")->array()) {
    EXPECT_EQ(run.find("sequence")->u64(), next);
    EXPECT_EQ(run.find("attempt_index")->u64(), next++);
  }
  EXPECT_EQ(next, 71u);
}

TEST(ProgressRuns, AreGoneOnceAnExceptionHasReleasedTheLock) {
  Recorder recorder("boot");
  recorder.publish(CHAIN);
  const progress_runs::Run run{.record = 5, .block = {8, {}}, .work = U512(101)};
  recorder.end(run);
  EXPECT_THROW(FailingReader{recorder}, std::bad_alloc);
  recorder.publish({.sequence = 6});
  EXPECT_EQ(recorder.newest_record(), 5u);
  recorder.end(run);
  EXPECT_TRUE(recorder.snapshot().is_null());
}

}  // namespace
}  // namespace korvane::sync::progress_runs
