#include "foundation/concurrency/limits/budget.hpp"

#include <gtest/gtest.h>

namespace korvane {

namespace {

constexpr std::uint64_t MIB = 1 << 20;

}  // namespace

TEST(Budget, RefusesWithoutChangingAnything) {
  const Budget budget(100);
  auto held = budget.reserve(60);
  ASSERT_TRUE(held);
  const struct {
    std::uint64_t amount;
    BudgetError::Kind kind;
  } cases[] = {{41, BudgetError::Kind::exceeded}, {~std::uint64_t{0}, BudgetError::Kind::overflow}};
  for (const auto& [amount, kind] : cases) {
    const auto refused = budget.reserve(amount);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error(), (BudgetError{kind, 100, 60}));
    EXPECT_EQ(budget.available(), 40U);
  }
  const auto rest = budget.reserve(40);
  EXPECT_TRUE(rest);
  EXPECT_TRUE(budget.reserve(0)) << "nothing fits into a full budget";
  EXPECT_EQ(budget.available(), 0U);
}

TEST(Budget, FollowsTheOwnerOfAReservation) {
  const Budget budget(100);
  {
    auto first = *budget.reserve(30);
    auto second = *budget.reserve(50);
    EXPECT_FALSE(first.shrink_to(31));
    EXPECT_EQ(budget.available(), 20U);
    ASSERT_TRUE(first.shrink_to(10));
    EXPECT_EQ(budget.available(), 40U);
    second = std::move(first);
    EXPECT_EQ(budget.available(), 90U) << "what an assignment replaces is given back";
    EXPECT_TRUE(second.belongs_to(budget));
    EXPECT_FALSE(second.belongs_to(Budget(100)));
  }
  EXPECT_EQ(budget.available(), 100U);
  EXPECT_EQ(budget.reservation_peak(), 80U);
}

TEST(Budget, LimitsHandshakesByNumberAndBytes) {
  for (const auto& [maximum, fit] : {std::pair{64 * MIB, 64}, {MIB, 4}}) {
    const Budget budget(maximum);
    std::vector<Budget::HandshakeReservation> open;
    while (auto next = budget.reserve_handshake()) open.push_back(*std::move(next));
    EXPECT_EQ(open.size(), static_cast<std::size_t>(fit));
    {
      const auto session = std::move(open.back()).finish_handshake();
      open.pop_back();
      EXPECT_EQ(session.amount(), Budget::HANDSHAKE_BYTES);
      EXPECT_EQ(budget.available(),
                maximum - static_cast<std::uint64_t>(fit) * Budget::HANDSHAKE_BYTES);
      EXPECT_EQ(budget.reserve_handshake().has_value(), maximum != MIB)
          << "its place is free, its bytes are not";
    }
    EXPECT_TRUE(budget.reserve_handshake());
    open.clear();
    EXPECT_EQ(budget.available(), maximum);
  }
}

}  // namespace korvane
