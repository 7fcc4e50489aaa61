#include <gtest/gtest.h>

#include "foundation/values/numbers/decimal.hpp"
#include "foundation/values/numbers/wide.hpp"

namespace korvane {
namespace {

TEST(Arithmetic, SaysWhatDoesNotFit) {
  constexpr std::uint64_t MAX = ~std::uint64_t{0};
  EXPECT_EQ(checked_add<std::uint64_t>(MAX, 0), MAX);
  EXPECT_FALSE(checked_add<std::uint64_t>(MAX, 1));
  EXPECT_FALSE(checked_sub<std::uint64_t>(1, 2));
  EXPECT_FALSE(checked_mul<std::uint64_t>(MAX, 2));
  EXPECT_FALSE(checked_mul<U128>(~U128{0}, 2));
  EXPECT_EQ(saturating_add<std::uint64_t>(MAX, 1), MAX);
  EXPECT_EQ(saturating_sub<std::uint64_t>(1, 2), 0u);
  EXPECT_EQ(saturating_mul<std::uint8_t>(16, 16), 255);
  EXPECT_EQ(divide_rounding_up<std::uint64_t>(MAX, 2), MAX / 2 + 1);
  EXPECT_EQ(narrow<std::uint8_t>(255), 255);
  EXPECT_THROW(narrow<std::uint8_t>(256), Fault);
  EXPECT_THROW(narrow<std::uint8_t>(-1), Fault);
}

TEST(Decimal, ReadsOneFormOnly) {
  const std::string largest = "340282366920938463463374607431768211455";
  EXPECT_EQ(to_decimal(~U128{0}), largest);
  EXPECT_EQ(to_decimal(0), "0");
  EXPECT_TRUE(u128_from_decimal(largest) == ~U128{0});
  EXPECT_EQ(u64_from_decimal("18446744073709551615"), ~std::uint64_t{0});
  EXPECT_FALSE(u64_from_decimal("18446744073709551616"));
  for (const auto* refused :
       {"", "00", "01", "+1", "-1", " 1", "1 ", "1e3", "340282366920938463463374607431768211456",
        "3402823669209384634633746074317682114550"}) {
    EXPECT_FALSE(u128_from_decimal(refused)) << refused;
  }
}

TEST(WideUnsigned, DividesWithRemainder) {
  const U512 two_256 = U512(1) << 256;
  const struct {
    U512 dividend, divisor;
  } cases[] = {{two_256, 3},
               {two_256, two_256},
               {two_256, U512::max()},
               {U512::max(), 1},
               {U512::max(), (U512(7) << 300)},
               {0, 5}};
  for (const auto& [dividend, divisor] : cases) {
    const auto [quotient, remainder] = dividend.divided_by(divisor);
    EXPECT_TRUE(remainder < divisor);
    // Multiplies back, one limb of the divisor at a time.
    U512 back = remainder;
    for (unsigned limb = 0; limb < 8; ++limb) {
      if (divisor.limbs[limb] == 0) continue;
      const auto part = checked_mul(quotient, divisor.limbs[limb]);
      ASSERT_TRUE(part);
      const auto sum = checked_add(back, *part << 64 * limb);
      ASSERT_TRUE(sum);
      back = *sum;
    }
    EXPECT_EQ(to_hex(back.to_be().bytes), to_hex(dividend.to_be().bytes));
  }
  EXPECT_THROW(U256(1).divided_by(0), Fault);
}

TEST(WideUnsigned, ShiftsComparesAndKeepsItsWidth) {
  const U256 top = U256(1) << 255;
  EXPECT_EQ(top.bit_length(), 256u);
  EXPECT_TRUE((top << 1).is_zero());
  EXPECT_EQ(top >> 255, U256(1));
  EXPECT_TRUE(top > U256(~std::uint64_t{0}));
  EXPECT_FALSE(checked_add(top, top));
  EXPECT_EQ(saturating_add(top, top), U256::max());
  EXPECT_FALSE(checked_sub(U256(1), U256(2)));
  EXPECT_EQ(checked_sub(top, U256(1)), U256::max() >> 1);
  EXPECT_FALSE(top.resized<8>()->resized<4>()->resized<3 + 1>()->is_zero());
  EXPECT_FALSE((U512(1) << 256).resized<4>());
  EXPECT_EQ(U256::from_be(top.to_be()), top);
  EXPECT_EQ(U256::from_le(top.to_le()), top);
  EXPECT_EQ(top.to_be().bytes[0], 0x80);
}

}  // namespace
}  // namespace korvane
