#include "node/peers/channel/session.hpp"

#include <gtest/gtest.h>

#include <thread>

#include "node/peers/testing/session_pair.hpp"

namespace korvane::peers {

TEST(Session, TwoNodesThatExpectEachOtherTalk) {
  auto [client, server] = session_pair();
  EXPECT_EQ(client.peer().fingerprint(), identity::test_identity(2).fingerprint());
  EXPECT_EQ(server.peer().fingerprint(), identity::test_identity(1).fingerprint());
  EXPECT_EQ(client.peer_kind(), 2);
  EXPECT_EQ(server.peer_kind(), 1);
  EXPECT_TRUE(client.checkpoint() && server.checkpoint());
}

}  // namespace korvane::peers
