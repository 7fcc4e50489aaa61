#include "desktop/platform/main_thread.hpp"

#include <gtest/gtest.h>

#include <stdexcept>

#include "desktop/platform/testing/own_main_thread.hpp"

namespace korvane::platform {

TEST(MainThread, AnswersEveryCallerEvenWhenItEnds) {
  OwnMainThread thread;
  const auto there = ask_on(thread, [] { return std::this_thread::get_id(); });
  ASSERT_TRUE(there);
  EXPECT_NE(*there, std::this_thread::get_id());
  // From the thread itself a question is answered at once, or it would wait for itself.
  EXPECT_EQ(ask_on(thread, [&] { return ask_on(thread, [] { return 7; }); }), std::optional(7));
  EXPECT_THROW(ask_on(thread, []() -> int { throw std::runtime_error("broken"); }),
               std::runtime_error);

  // One question is being answered and one is queued when the thread ends.
  std::promise<void> begun, go_on;
  auto first = std::async([&] {
    return ask_on(thread, [&] {
      begun.set_value();
      go_on.get_future().wait();
      return 1;
    });
  });
  begun.get_future().wait();
  std::packaged_task<int()> queued([] { return 2; });
  auto second = queued.get_future();
  EXPECT_TRUE(thread.run(std::move(queued)));
  auto end = std::async([&] { thread.end(); });
  EXPECT_THROW(second.get(), std::future_error);
  go_on.set_value();
  end.get();
  EXPECT_EQ(first.get(), std::optional(1));
  EXPECT_EQ(ask_on(thread, [] { return 3; }), std::nullopt);
}

}  // namespace korvane::platform
