#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <stdexcept>

#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/threads/threads.hpp"

namespace korvane {

using namespace std::chrono_literals;

TEST(Guarded, FailsForGoodOnceAHolderLeftByAnException) {
  Guarded<int> value(7);
  const auto change = [&](bool throws) {
    const auto lock = value.lock("counter unavailable");
    if (!lock) return lock.error().text;
    **lock = 8;
    if (throws) throw std::runtime_error("half done");
    return std::string();
  };
  EXPECT_EQ(change(false), "");
  // The value stays usable if a lock is taken and released while an unrelated exception unwinds the
  // stack.
  struct LocksWhileUnwinding {
    Guarded<int>& value;
    ~LocksWhileUnwinding() { EXPECT_TRUE(value.lock("")); }
  };
  try {
    const LocksWhileUnwinding unwinding{value};
    throw std::runtime_error("elsewhere");
  } catch (const std::runtime_error&) {
  }
  EXPECT_EQ(change(false), "");
  EXPECT_THROW(change(true), std::runtime_error);
  EXPECT_EQ(change(false), "counter unavailable");
  EXPECT_EQ(*value.lock_always(), 8);
}

TEST(Guarded, WakesWaitingThreads) {
  Guarded<int> value(0);
  Guarded<int> answers(0);
  {
    std::vector<Thread> waiting;
    for (int i = 0; i < 3; ++i) {
      waiting.push_back(*start_thread("waiting", 0, [&] {
        auto lock = *value.lock("");
        if (lock.wait([&] { return *lock == 1; })) ++**answers.lock("");
      }));
    }
    **value.lock("") = 1;
  }
  EXPECT_EQ(**answers.lock(""), 3);

  auto lock = *value.lock("");
  const auto past = std::chrono::steady_clock::now();
  EXPECT_EQ(lock.wait_until(past, [&] { return *lock == 2; }), false);
  EXPECT_EQ(lock.wait_until(past, [&] { return *lock == 1; }), true);
}

TEST(Guarded, TellsWaitingThreadsThatAHolderFailed) {
  Guarded<bool> waiting(false);
  std::string text;
  auto thread = *start_thread("waiting", 0, [&] {
    auto lock = *waiting.lock("state lost");
    *lock = true;
    const auto result = lock.wait([] { return false; });
    text = result.error().text;
  });
  EXPECT_THROW(
      {
        auto lock = *waiting.lock("");
        ASSERT_TRUE(lock.wait([&] { return *lock; }));
        throw std::runtime_error("fault");
      },
      std::runtime_error);
  EXPECT_TRUE(thread.join());
  EXPECT_EQ(text, "state lost");
}

TEST(Thread, ReportsHowItEnded) {
  auto quiet = *start_thread("quiet", 0, [] {});
  EXPECT_TRUE(quiet.join());
  EXPECT_TRUE(quiet.is_finished());
  auto faulty = *start_thread("faulty", 0, [] { throw std::runtime_error("broken invariant"); });
  for (int again = 0; again < 2; ++again) EXPECT_EQ(faulty.join().error().text, "broken invariant");
}

TEST(Thread, HasTheStackThatWasAskedFor) {
  auto thread = *start_thread("deep", 64 << 20, [] {
    std::array<volatile char, 32 << 20> large;  // the usual stack has 8 MiB
    for (std::size_t i = 0; i < large.size(); i += 4096) large[i] = 1;
  });
  EXPECT_TRUE(thread.join());
}

}  // namespace korvane
