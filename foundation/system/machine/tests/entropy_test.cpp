#include "foundation/system/machine/entropy.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace korvane::system {

TEST(Entropy, FillsLongBuffersToTheEnd) {
  std::vector<std::uint8_t> bytes(1 << 20);
  ASSERT_TRUE(fill_random(bytes));
  const auto zeros = std::ranges::search_n(bytes, 16, 0);
  EXPECT_TRUE(zeros.empty()) << "at " << zeros.begin() - bytes.begin();
}

}  // namespace korvane::system
