#include "chain/ledger/headers/header.hpp"

#include <gtest/gtest.h>

namespace korvane::ledger {

namespace {

Id counting() {
  Id id;
  for (std::uint8_t i = 0; i < 32; ++i) id.bytes[i] = static_cast<std::uint8_t>(i + 1);
  return id;
}

Id filled(std::uint8_t value) {
  Id id;
  id.bytes.fill(value);
  return id;
}

// The first block of a development chain.
const std::string ENCODING =
    "504d45320200"
    "0102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f20"
    "0100000000000000"
    "1111111111111111111111111111111111111111111111111111111111111111"
    "90f2536500000000"
    "0fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"
    "0101010101010101010101010101010101010101010101010101010101010101"
    "da44cfdaf714842424eb8c75e0dc27fe999ce38c710c80acf8ac9c8a3aababc3"
    "0600000000000000";

Header first_block() {
  Header header;
  header.chain_id = counting();
  header.height = 1;
  header.parent_id = filled(0x11);
  header.timestamp = 1700000400;
  header.target = filled(0xff);
  header.target.bytes[0] = 0x0f;
  header.execution_commitment = filled(1);
  header.body_commitment = *body_commitment(bytes_of("b"), 1);
  header.nonce = 6;
  return header;
}

}  // namespace

TEST(Header, HasKnownEncodingSeedAndId) {
  const Header header = first_block();
  EXPECT_EQ(to_hex(header.encode()->bytes), ENCODING);
  EXPECT_EQ(Header::decode(*bytes_from_hex(ENCODING), counting()), header);
  EXPECT_EQ(to_hex(header.seed()->bytes),
            "46384e1cda3a24436ea1cf781712c6e52c07feab51d06d6311d12bb989ad1c86");
  EXPECT_EQ(to_hex(header.id()->bytes),
            "e8ae31855828da0b0284e1f021aa4ecb5774ff1c8c04c2f8ee90bd591882c0d0");

  Header other = header;
  other.nonce = 7;
  EXPECT_EQ(other.seed(), header.seed());
  EXPECT_NE(other.id(), header.id());
}

TEST(Header, RefusesDamageAndReportsTheFirstFault) {
  const struct {
    std::string what;
    std::size_t size, offset;
    std::uint8_t value;
    bool without_target;
    HeaderError error;
  } cases[] = {
      {"one byte less", 189, 0, 'P', false, HeaderError::encoding},
      {"one byte more", 191, 0, 'P', false, HeaderError::encoding},
      {"magic", 190, 3, '3', false, HeaderError::encoding},
      {"version 1", 190, 4, 1, false, HeaderError::encoding},
      {"version 258", 190, 5, 1, false, HeaderError::encoding},
      {"foreign chain", 190, 6, 9, false, HeaderError::network},
      {"foreign chain, no target", 190, 6, 9, true, HeaderError::network},
      {"no target", 190, 0, 'P', true, HeaderError::target},
  };
  for (const auto& [what, size, offset, value, without_target, error] : cases) {
    Bytes bytes = *bytes_from_hex(ENCODING);
    bytes.resize(size);
    bytes[offset] = value;
    if (without_target) std::fill_n(bytes.begin() + 86, 32, 0);
    const auto header = Header::decode(bytes, counting());
    ASSERT_FALSE(header) << what;
    EXPECT_EQ(header.error(), error) << what;
  }

  Header header = first_block();
  header.target = {};
  EXPECT_EQ(header.encode().error(), HeaderError::target);
  EXPECT_EQ(header.id().error(), HeaderError::target);
}

TEST(Header, CommitsToABodyWithinItsBound) {
  EXPECT_EQ(to_hex(body_commitment({}, 0)->bytes),
            "58725c28312fcb2d37a43f6ecc2a038aa0d2574e3ab95e15aa69e3b5553c7cb0");
  const Header header = first_block();
  EXPECT_TRUE(header.verify_body(bytes_of("b"), 1));
  EXPECT_EQ(header.verify_body(bytes_of("c"), 1).error(), HeaderError::body);
  EXPECT_EQ(header.verify_body(bytes_of("bb"), 1).error(), HeaderError::body_limit);
}

}  // namespace korvane::ledger
