#include <gtest/gtest.h>

#include "node/peers/messages/requests.hpp"
#include "node/peers/testing/known_bodies.hpp"

namespace korvane::peers {

using namespace std::chrono_literals;

namespace {

const Id CHAIN = header_of({}).chain_id;

Bytes changed(Bytes bytes, std::size_t offset, std::uint8_t value) {
  bytes[offset] = value;
  return bytes;
}

}  // namespace

// Each refused message differs from a valid one in one field or in its length.
TEST(Requests, HaveOneFormOnly) {
  const Announcement announcement{header_of(test_body(1)), {}, 1};
  const Bytes announced = Announcement::encode_many(std::array{announcement}, CHAIN).value();
  const Bytes offer = OfferMessage{5, announcement.header}.encode(1).value();
  const Bytes busy = Busy{1, 1, 250ms}.encode();
  const bootstrap::ChunkRequest chunk{{}, bootstrap::Object{1, {}}, 0, 1'048'416};
  const bootstrap::RangeRequest range{{}, std::nullopt, 100, {}, 40, 60};
  const struct {
    std::string_view name;
    Bytes good;
    std::vector<Bytes> bad;
  } cases[] = {
      {"announcements",
       announced,
       {changed(announced, 1, 0), changed(announced, 1, 2), changed(announced, 2, 'p'),
        changed(announced, 8, 8), changed(announced, announced.size() - 4, 0)}},
      {"offer", offer, {changed(offer, 1, 2), changed(offer, 2, 0), changed(offer, 16, 8)}},
      {"busy",
       busy,
       {changed(busy, 1, 0), changed(busy, 1, 5), changed(busy, 2, 0), changed(busy, 2, 4),
        changed(busy, 3, 249), changed(busy, 5, 1)}},
      {"features",
       encode_features(Tag::features_selected, ALL_FEATURES),
       {encode_features(Tag::features_selected, 8)}},
      {"header by id",
       encode_position(Tag::header_by_id_request, {1, {}}),
       {encode_position(Tag::header_by_id_request, {0, {}})}},
      {"manifest", bootstrap::ManifestRequest{Id{}}.encode(), {Bytes(33, 1), Bytes{10, 2}}},
      {"chunk",
       chunk.encode(),
       {changed(chunk.encode(), 34, 1), changed(chunk.encode(), 35, 0),
        changed(chunk.encode(), 83, 0x61)}},
      {"range",
       range.encode(),
       {changed(range.encode(), 123, 61), changed(range.encode(), 123, 0),
        changed(range.encode(), 122, 0xff), changed(range.encode(), 34, 2)}},
  };
  const RequestRules rules{CHAIN, 1, false, true, 10};
  for (const auto& [name, good, bad] : cases) {
    EXPECT_TRUE(decode_request(good, rules)) << name;
    EXPECT_FALSE(decode_request(ByteView(good).first(good.size() - 1), rules)) << name;
    for (std::size_t i = 0; i < bad.size(); ++i) {
      EXPECT_FALSE(decode_request(bad[i], rules)) << name << " " << i;
    }
  }
  RequestRules without_ranges = rules;
  without_ranges.ranges = false;
  EXPECT_FALSE(decode_request(range.encode(), without_ranges));
  EXPECT_FALSE(decode_request({}, rules));
}

TEST(Chunks, AreFullButForTheLast) {
  constexpr std::uint64_t length = 1'048'584;  // the descriptor of a body with 32768 pieces
  const auto chunk = [](std::uint32_t offset, std::size_t size) {
    const auto head = encode_descriptor_chunk_head(offset);
    Bytes bytes(head.begin(), head.end());
    bytes.resize(bytes.size() + size);
    return bytes;
  };
  const struct {
    std::uint64_t offset;
    std::size_t size;
    bool accepted;
  } cases[] = {
      {0, 1'048'570, true},   {0, 1'048'569, false},  {0, 1'048'571, false}, {1'048'570, 14, true},
      {1'048'570, 13, false}, {1'048'570, 15, false}, {1'048'584, 0, false}, {1'048'584, 1, false},
  };
  for (const auto& [offset, size, accepted] : cases) {
    const Bytes bytes = chunk(static_cast<std::uint32_t>(offset), size);
    EXPECT_EQ(decode_descriptor_chunk(bytes, offset, length).has_value(), accepted)
        << offset << " " << size;
    EXPECT_FALSE(decode_descriptor_chunk(bytes, offset + 1, length));
  }
}

TEST(BlockOnly, SelectsWhatItNeeds) {
  const Bytes offer = FeatureOffer{ALL_FEATURES, 0}.encode();
  EXPECT_EQ(block_only::selection(offer, BLOCK_ONLY | BUSY_REPLIES | DIRECT_PUSH),
            BLOCK_ONLY | BUSY_REPLIES);
  EXPECT_FALSE(block_only::selection(offer, BUSY_REPLIES));
  EXPECT_FALSE(block_only::selection(offer, BLOCK_ONLY | RANGES));
  EXPECT_FALSE(block_only::selection(FeatureOffer{BUSY_REPLIES, 0}.encode(), BLOCK_ONLY));
}

}  // namespace korvane::peers
