#include "node/recipient_directory/allowance.hpp"

#include <gtest/gtest.h>

namespace korvane::recipient_directory {
namespace {

using namespace std::chrono_literals;

Id peer(std::uint64_t number) {
  Id id;
  std::ranges::copy(std::as_bytes(std::span(&number, 1)),
                    std::as_writable_bytes(std::span(id.bytes)).begin());
  return id;
}

TEST(TransferAllowance, LimitsEachPeerAndAllTogether) {
  const Instant start{1h};
  TransferAllowance allowance(start);
  constexpr std::uint64_t HALF = 512 << 10;
  EXPECT_FALSE(allowance.upload(peer(1), HALF + 1, start));
  for (std::uint64_t i = 1; i <= 4; ++i) EXPECT_TRUE(allowance.upload(peer(i), HALF, start));
  EXPECT_FALSE(allowance.upload(peer(5), 1, start));  // the limit for all peers
  EXPECT_TRUE(allowance.upload(peer(1), 34'952, start + 1s));
  EXPECT_FALSE(allowance.upload(peer(1), 2, start + 1s));
  EXPECT_FALSE(allowance.upload(peer(1), HALF + 1, start + 1h));
  EXPECT_TRUE(allowance.upload(peer(1), HALF, start + 1h));

  for (int i = 0; i < 12; ++i)
    EXPECT_TRUE(allowance.notice(peer(1), start + std::chrono::seconds(i)));
  EXPECT_FALSE(allowance.notice(peer(1), start + 59s));
  EXPECT_TRUE(allowance.notice(peer(1), start + 60s));
  EXPECT_FALSE(allowance.notice(peer(1), start + 60s));
}

TEST(TransferAllowance, LimitsThePeersThatItRemembers) {
  const Instant start{1h};
  TransferAllowance allowance(start);
  for (std::uint64_t i = 0; i < 4096; ++i) ASSERT_TRUE(allowance.notice(peer(i), start));
  allowance.set_progress(peer(1), {7, 3});
  EXPECT_FALSE(allowance.notice(peer(4096), start + 59s));
  EXPECT_TRUE(allowance.notice(peer(1), start + 59s));
  EXPECT_TRUE(allowance.notice(peer(4096), start + 60s));
  EXPECT_EQ(allowance.progress(peer(1)).head, 7U);
  EXPECT_EQ(allowance.progress(peer(2)).head, std::nullopt);
}

}  // namespace
}  // namespace korvane::recipient_directory
