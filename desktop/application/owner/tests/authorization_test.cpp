#include "desktop/application/owner/authorization.hpp"

#include <gtest/gtest.h>

#include "desktop/approval_device/protocol/owner_identity.hpp"
#include "foundation/concurrency/testing/settable_clock.hpp"

namespace korvane::application {

TEST(PendingAuthorization, ServesTheRightEnrolmentOnceAndInTime) {
  SettableClock clock;
  PendingAuthorization pending(clock);
  const approval_device::OwnerIdentity owner{SecretArray<32>().view()};
  const approval_device::OwnerIdentity other{SecretArray<32>(FixedBytes<32>{{1}}.bytes).view()};
  const auto allow = [&](const char* password) {
    EXPECT_TRUE(
        pending.grant({SecretBytes(bytes_of(std::string_view(password))), owner.identifier(), 3}));
  };
  const auto take = [&](const approval_device::OwnerIdentity& who, std::uint64_t allowance,
                        bool recovery = false) {
    const auto password = pending.take(who.control_key(), allowance, recovery);
    return password ? std::string(password->text()) : "refused";
  };
  EXPECT_EQ(take(owner, 3), "refused");
  allow("first");
  allow("second");
  EXPECT_EQ(take(other, 3), "refused");
  EXPECT_EQ(take(owner, 4), "refused");
  EXPECT_EQ(take(owner, 3, true), "refused");
  clock.advance(std::chrono::milliseconds(119'999));
  EXPECT_EQ(take(owner, 3), "second");
  EXPECT_EQ(take(owner, 3), "refused") << "it serves one";
  allow("third");
  clock.advance(std::chrono::seconds(120));
  EXPECT_EQ(take(owner, 3), "refused");
}

}  // namespace korvane::application
