#include "foundation/concurrency/limits/budget_diagnostic.hpp"

#include <gtest/gtest.h>

namespace korvane::budget_diagnostic {

TEST(BudgetDiagnostic, TellsWhetherABudgetRefused) {
  const Error known = fail("text", Operation::archive_preparation).error();
  ASSERT_TRUE(known.refusal);
  EXPECT_EQ(word(known.refusal->operation), "archive_preparation");
  EXPECT_FALSE(known.refusal->requested);
  EXPECT_FALSE(Error("checkpoint worker unavailable").refusal);

  const Error allocation = Error::allocation(7);
  EXPECT_EQ(allocation.text, "checkpoint retained allocation failed");
  EXPECT_EQ(allocation.refusal->operation, Operation::retained_allocation);
  EXPECT_EQ(allocation.refusal->requested, 7);

  const Budget budget(10);
  const auto all = reserve(budget, 10, Operation::capture_context, "text");
  ASSERT_TRUE(all);
  const auto refused = reserve(budget, 1, Operation::capture_context, "text");
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().text, "text");
  EXPECT_EQ(refused.error().refusal->requested, 1);
  EXPECT_EQ(refused.error().refusal->reason, (BudgetError{BudgetError::Kind::exceeded, 10, 10}));
}

}  // namespace korvane::budget_diagnostic
