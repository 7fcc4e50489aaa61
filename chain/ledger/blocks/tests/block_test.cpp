#include "chain/ledger/blocks/block.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/testing/sample_block.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

class MemoryStream : public StreamReader {
 public:
  explicit MemoryStream(ByteView bytes) : bytes_(bytes) {}

  IoResult<> read(std::span<std::uint8_t> out) override {
    if (out.size() > bytes_.size()) {
      return io_fail(IoError::Kind::connection_reset, "connection lost");
    }
    std::ranges::copy(bytes_.first(out.size()), out.begin());
    bytes_ = bytes_.subspan(out.size());
    return {};
  }

  std::size_t left() const { return bytes_.size(); }

 private:
  ByteView bytes_;
};

const FixtureNetwork& network() {
  static const FixtureNetwork network;
  return network;
}

IoResult<Block> receive(ByteView bytes, std::uint64_t length, bool reduced_minimum = true) {
  MemoryStream stream(bytes);
  return Block::read_from(stream, length, network().genesis.rules().network_id, reduced_minimum);
}

TEST(Block, ArrivesAsItWasSent) {
  const Block sent = SampleBlock(network(), 9).block;
  Bytes bytes = encode_stream(sent);
  EXPECT_EQ(bytes.size(), sent.encoded_len());
  const std::uint64_t length = bytes.size();
  bytes.resize(length + 10);  // the next frame

  MemoryStream stream(bytes);
  const auto block = Block::read_from(stream, length, sent.network_id, true);
  ASSERT_TRUE(block) << block.error().text;
  EXPECT_TRUE(*block == sent);
  EXPECT_EQ(stream.left(), 10u);

  // 16 transactions are too few unless the genesis allows them.
  EXPECT_EQ(refusal(receive(bytes, length, false)),
            "block slot count must be 64 through 576 in groups of 16");
}

TEST(Block, IsRefusedWhenItsFrameIsDamaged) {
  const Block sent = SampleBlock(network(), 9).block;
  const Bytes bytes = encode_stream(sent);
  constexpr std::size_t first_envelope = 158, envelope = 4 + 2184 + 100;
  constexpr std::size_t rewards = first_envelope + 16 * envelope;
  constexpr std::size_t payouts = rewards + 5 * 1361, issuances = payouts + 2 * 6783;
  const std::size_t settlement = bytes.size() - 64;

  const struct {
    std::string text;
    std::function<void(Bytes&)> damage;
  } cases[] = {
      {"block stream format mismatch", [](Bytes& b) { b[4] = 3; }},
      {"block network mismatch", [](Bytes& b) { b[33] ^= 1; }},
      {"unknown reward mode", [](Bytes& b) { b[155] = 2, b[153] = 1; }},
      {"fund expenditure count limit", [](Bytes& b) { b[156] = 9; }},
      {"issuance count limit", [](Bytes& b) { b[157] = 5; }},
      {"block slot count must be 64 through 576 in groups of 16", [](Bytes& b) { b[153] = 17; }},
      {"invalid or truncated streamed block", [](Bytes& b) { std::fill_n(&b[105], 8, 0); }},
      {"invalid or truncated streamed block", [](Bytes& b) { std::fill_n(&b[113], 32, 0); }},
      {"invalid or truncated streamed block",
       [](Bytes& b) { store_le(&b[153], std::uint16_t{48}); }},
      {"streamed envelope byte limit", [](Bytes& b) { store_le(&b[first_envelope], 2184u); }},
      {"streamed envelope byte limit", [](Bytes& b) { store_le(&b[first_envelope], 657544u); }},
      {"transaction envelope magic", [](Bytes& b) { b[first_envelope + 4] = 0; }},
      {"transaction statement IDs must be strictly ascending",
       [](Bytes& b) { std::copy_n(&b[first_envelope], envelope, &b[first_envelope + envelope]); }},
      {"duplicate reward commitment",
       [](Bytes& b) { std::copy_n(&b[rewards], 48, &b[rewards + 1361]); }},
      {"noncanonical reward commitment", [](Bytes& b) { b[rewards + 3] = 0xff; }},
      {"noncanonical fund payout encoding", [](Bytes& b) { b[payouts] = 32; }},
      {"noncanonical fund expenditure list", [](Bytes& b) { b[payouts] = 1; }},
      {"issuance stream byte limit", [](Bytes& b) { store_le(&b[issuances], 534182u); }},
      {"issuance codec version", [](Bytes& b) { b[issuances + 4] = 0; }},
      {"settlement proof byte limit", [=](Bytes& b) { store_le(&b[settlement], 0u); }},
      {"streamed settlement length mismatch", [=](Bytes& b) { store_le(&b[settlement], 59u); }},
      {"streamed settlement length mismatch", [](Bytes& b) { b.push_back(7); }},
      // No read goes beyond the end of the frame.
      {"invalid or truncated streamed block", [](Bytes& b) { b.resize(rewards + 100); }},
  };
  for (const auto& [text, damage] : cases) {
    Bytes damaged = bytes;
    damage(damaged);
    const auto block = receive(damaged, damaged.size());
    EXPECT_EQ(refusal(block), text);
    EXPECT_TRUE(!block && block.error().kind == IoError::Kind::invalid_data);
  }
  EXPECT_EQ(refusal(receive(bytes, Block::LEAST_BYTES - 1)), "block stream byte limit");
  EXPECT_EQ(refusal(receive(bytes, Block::MOST_BYTES + 1)), "block stream byte limit");
  // An error of the connection is passed on unchanged.
  EXPECT_EQ(receive(ByteView(bytes).first(5000), bytes.size()).error(),
            (IoError{IoError::Kind::connection_reset, "connection lost"}));
}

TEST(Block, IsRefusedInAWrongShape) {
  const struct {
    std::string text;
    std::function<void(Block&)> damage;
  } cases[] = {
      {"invalid engineering block time or target", [](Block& b) { b.timestamp = 0; }},
      {"block slot count rejected by local rules", [](Block& b) { b.transactions.pop_back(); }},
      {"settlement proof byte limit", [](Block& b) { b.settlement_proof.clear(); }},
      {"settlement proof byte limit", [](Block& b) { b.settlement_proof.resize(655361); }},
      {"reward count does not match mode", [](Block& b) { b.rewards.pop_back(); }},
      {"noncanonical fund expenditure list",
       [](Block& b) { std::swap(b.fund_payouts[0], b.fund_payouts[1]); }},
      {"invalid fund account or amount", [](Block& b) { b.fund_payouts[0].amount = 0; }},
      {"issuance count limit", [](Block& b) { b.issuances.resize(5); }},
      {"issuance record codec bounds", [](Block& b) { b.issuances[1].proof.clear(); }},
      {"noncanonical transaction public fields",
       [](Block& b) { b.transactions[3].record.public_ = {}; }},
      {"transaction proof byte limit", [](Block& b) { b.transactions[3].proof.clear(); }},
      {"transaction statement IDs must be strictly ascending",
       [](Block& b) { std::swap(b.transactions[0], b.transactions[15]); }},
  };
  const Block good = SampleBlock(network(), 9).block;
  EXPECT_TRUE(good.validate_shape_for(true));
  EXPECT_FALSE(good.validate_shape_for(false));
  for (const auto& [text, damage] : cases) {
    Block damaged = good;
    damage(damaged);
    const auto result = damaged.validate_shape_for(true);
    EXPECT_EQ(result ? "" : result.error().text, text);
  }
}

}  // namespace
}  // namespace korvane::ledger
