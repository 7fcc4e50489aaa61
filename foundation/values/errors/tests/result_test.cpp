#include "foundation/values/errors/result.hpp"

#include <gtest/gtest.h>

#include <memory>

namespace korvane {
namespace {

Result<std::unique_ptr<int>> boxed(int value) {
  if (value < 0) return fail("negative");
  return std::make_unique<int>(value);
}

Result<int> sum(int a, int b) {
  KORVANE_TRY(boxed(a));
  auto first = KORVANE_TRY(boxed(a));
  const auto second = KORVANE_TRY(or_text(boxed(b), "second number missing"));
  return *first + *second;
}

TEST(Result, PassesErrorsOnOrReplacesThem) {
  EXPECT_EQ(sum(2, 3), 5);
  EXPECT_EQ(sum(-1, 3).error().text, "negative");
  EXPECT_EQ(sum(1, -3).error().text, "second number missing");
}

enum class DiskCode { full };
std::string cause_of(DiskCode) { return "the disk is full"; }
enum class BlockCode { unstored };

TEST(Result, KeepsCauseAndCodeUnderAnotherSentence) {
  const auto written = or_text(std::expected<int, DiskCode>(std::unexpected(DiskCode::full)), "no");
  const auto stored = or_text(written, "block not stored");
  EXPECT_EQ(
      stored.error(),
      (Error{.text = "block not stored", .cause = "the disk is full", .code = DiskCode::full}));
  EXPECT_EQ(stored.error(), fail("block not stored", DiskCode::full).error());
  EXPECT_EQ(or_text(stored, "no", BlockCode::unstored).error().code, BlockCode::unstored);
  EXPECT_EQ(stored.error().code.as<BlockCode>(), std::nullopt);
  EXPECT_EQ(explained(stored.error()), "block not stored (the disk is full)");
  EXPECT_EQ(explained(sum(-1, 3).error()), "negative");
}

TEST(Result, RequirementNamesThePlace) {
  EXPECT_NO_THROW(KORVANE_REQUIRE(true, "never"));
  try {
    KORVANE_REQUIRE(1 > 2, "order lost");
    FAIL();
  } catch (const Fault& fault) {
    EXPECT_TRUE(std::string(fault.what()).starts_with("order lost (result_test.cpp:"))
        << fault.what();
  }
}

}  // namespace
}  // namespace korvane
