#include "node/chain_driver/acceptance/driver.hpp"

#include <gtest/gtest.h>

#include "node/chain_driver/testing/driven_chain.hpp"

namespace korvane::chain_driver {
namespace {

using ledger::Header;

class DriverTest : public testing::Test {
 protected:
  std::string authorize(const Header& header) {
    const auto granted = chain.driver.lock_always()->authorize_body(
        header, chain.genesis().peer_binding(),
        std::chrono::steady_clock::now() + std::chrono::seconds(60));
    if (!granted) return granted.error().text;
    return *granted ? "granted" : "not wanted";
  }

  WorkerPool pool{"test", 2};
  DrivenChain chain{pool};
};

TEST_F(DriverTest, TellsPeersOfItsChain) {
  chain.grow(2);
  Driver& driver = *chain.driver.lock_always();
  const BlockPosition tip = driver.tip().value();
  EXPECT_EQ(tip.height, 2);
  EXPECT_EQ(driver.header(0).value(), std::nullopt);
  EXPECT_EQ(driver.header(2).value()->id(), tip.block_id);
  EXPECT_EQ(driver.header(3).value(), std::nullopt);
  const auto body = driver.body(2).value();
  EXPECT_TRUE(body->header().verify_body(body->bytes(), body->bytes().size()));
  EXPECT_FALSE(driver.body(3).value());
}

TEST_F(DriverTest, WantsTheBodyOfTheNextBlockOnly) {
  chain.grow(1);
  const ledger::MadeBlock next = chain.make();
  const auto changed = [&](auto change) {
    Header header = next.header;
    change(header);
    return authorize(header);
  };
  const std::string refused = "body forward header qualification rejected";
  EXPECT_EQ(changed([](Header& header) { ++header.height; }), refused);
  EXPECT_EQ(changed([](Header& header) { header.parent_id.bytes[0] ^= 1; }), refused);
  EXPECT_EQ(changed([](Header& header) { header.timestamp = 1; }), refused);
  EXPECT_EQ(changed([](Header& header) { header.target.bytes[0] ^= 1; }), refused);
  EXPECT_EQ(authorize(next.header), "granted");

  ASSERT_TRUE(chain.driver.lock_always()->accept_observed_with_receipts(next.header, next.body));
  EXPECT_EQ(authorize(next.header), "not wanted");
}

}  // namespace
}  // namespace korvane::chain_driver
