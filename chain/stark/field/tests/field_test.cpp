#include "chain/stark/field/field.hpp"

#include <gtest/gtest.h>

#include "chain/stark/field/digest.hpp"
#include "chain/stark/field/extension.hpp"

namespace korvane::stark {
namespace {

TEST(Field, ComputesModuloItsOrder) {
  EXPECT_EQ(Field(1).word(), 0x01fffffeu);
  EXPECT_EQ(root_of_unity(24).value(), 0x6ac49f88u);
  EXPECT_EQ(root_of_unity(1), -Field(1));
  EXPECT_EQ(Field(~std::uint64_t{0}).value(), ~std::uint64_t{0} % Field::ORDER);
  const std::uint32_t numbers[] = {0, 1, 2, 0x01000000, 0x7effffff, 0x7f000000};
  for (const std::uint64_t a : numbers) {
    for (const std::uint64_t b : numbers) {
      EXPECT_EQ((Field(a) + Field(b)).value(), (a + b) % Field::ORDER);
      EXPECT_EQ((Field(a) - Field(b)).value(), (a + Field::ORDER - b) % Field::ORDER);
      EXPECT_EQ((Field(a) * Field(b)).value(), a * b % Field::ORDER);
    }
    EXPECT_EQ(Field(a) * Field(a).inverse(), Field(a == 0 ? 0 : 1));
  }
  EXPECT_FALSE(Field::from_canonical(Field::ORDER));
}

TEST(Extension, MultipliesAndInverts) {
  Extension x;
  x.coordinates[1] = Field(1);
  EXPECT_EQ(x.power(8), Extension(Field(3)));
  Extension a;
  for (std::uint64_t i = 0; i < Extension::DEGREE; ++i) a.coordinates[i] = Field(7 * i + 5);
  EXPECT_EQ(a * a.inverse(), Extension(Field(1)));
  EXPECT_EQ((a * x) * a.inverse(), x);
  EXPECT_TRUE(Extension().inverse().is_zero());
}

TEST(Digest, HasOneEncoding) {
  Digest digest;
  digest.elements[0] = Field(1);
  digest.elements[11] = Field(0x7f000000);
  auto bytes = digest.to_bytes();
  EXPECT_EQ(bytes.bytes[0], 1);
  EXPECT_EQ(Digest::from_bytes(bytes.bytes), digest);
  bytes.bytes[44] = 1;  // 0x7f000001 would be a second zero
  EXPECT_FALSE(Digest::from_bytes(bytes.bytes));
}

}  // namespace
}  // namespace korvane::stark
