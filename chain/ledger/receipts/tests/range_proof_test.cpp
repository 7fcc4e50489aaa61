#include "chain/ledger/receipts/range_proof.hpp"

#include "foundation/values/testing/results.hpp"

#include <gtest/gtest.h>

namespace korvane::ledger {
namespace {

const crypto::HashContext CONTEXT("range proof test");
constexpr std::uint64_t MOST = 1 << 20;

Bytes numbered(std::size_t size) {
  Bytes bytes(size);
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 7 + i / 251);
  return bytes;
}

TEST(RangeProof, ShowsWhatWasAskedForAndNoOtherChunk) {
  const struct {
    std::size_t size;
    std::vector<ByteRange> ranges;
    std::size_t proof_bytes;
    std::vector<std::uint64_t> chunks;
  } cases[] = {
      {1000, {}, 16 + 1 + 1000, {0}},
      {2048, {{0, 1}}, 16 + 1 + 1025 + 33, {0}},
      {3000, {{2999, 1}, {100, 0}}, 16 + 1 + 33 + 953, {2}},
      {9000, {{1023, 2}, {8500, 500}}, 16 + 4 + 2 * 1025 + 2 * 33 + 809, {0, 1, 8}},
  };
  for (const auto& [size, ranges, proof_bytes, chunks] : cases) {
    const Bytes bytes = numbered(size);
    const Id root = CONTEXT.hash(bytes);
    // The first bytes may be in another place in memory.
    for (const std::size_t head : {0u, 8u}) {
      const Preimage whole{ByteView(bytes).first(head), ByteView(bytes).subspan(head)};
      const auto [proof, found_root] =
          RangeProof::create_bound(whole, ranges, CONTEXT, MOST).value();
      EXPECT_EQ(found_root, root);
      EXPECT_EQ(proof.size(), proof_bytes);
      const DisclosedChunks shown = RangeProof::verify_bound(proof, root, CONTEXT, MOST).value();
      std::vector<std::uint64_t> indexes;
      for (const auto& chunk : shown.chunks) indexes.push_back(chunk.index);
      EXPECT_EQ(indexes, chunks);
      for (const auto& [start, length] : ranges) {
        EXPECT_TRUE(
            equal(shown.read(start, length).value(), ByteView(bytes).subspan(start, length)));
      }
    }
  }
}

TEST(RangeProof, RefusesWhatIsNotTheProofOfThisHash) {
  const Bytes bytes = numbered(3000);
  const Id root = CONTEXT.hash(bytes);
  const std::vector<ByteRange> ranges{{0, 8}};
  const Bytes sound = RangeProof::create_bound({{}, bytes}, ranges, CONTEXT, MOST).value().bytes;
  const struct {
    std::string text;
    std::function<void(Bytes&)> damage;
  } cases[] = {
      {"", [](Bytes&) {}},
      {"Invalid compact range envelope.", [](Bytes& proof) { proof[0] ^= 1; }},
      {"Compact preimage length limit.", [](Bytes& proof) { proof[14] = 1; }},
      {"Compact range authentication failed.", [](Bytes& proof) { proof[50] ^= 1; }},
      {"Compact range authentication failed.", [](Bytes& proof) { proof.push_back(0); }},
      {"Truncated range proof.", [](Bytes& proof) { proof.pop_back(); }},
      {"Invalid range proof tree shape.", [](Bytes& proof) { proof[16] = 0; }},
      {"Invalid range proof tree shape.", [](Bytes& proof) { proof[16] = 1; }},
      {"Invalid range proof tree shape.", [](Bytes& proof) { proof[17] = 3; }},
  };
  for (const auto& [text, damage] : cases) {
    Bytes proof = sound;
    damage(proof);
    EXPECT_EQ(refusal(RangeProof::verify_bound(proof, root, CONTEXT, MOST)), text);
  }
  EXPECT_EQ(refusal(RangeProof::verify_bound(sound, root, CONTEXT, 2999)),
            "Compact preimage length limit.");
  const std::vector<ByteRange> outside{{2999, 2}};
  EXPECT_FALSE(RangeProof::create_bound({{}, bytes}, outside, CONTEXT, MOST));
}

}  // namespace
}  // namespace korvane::ledger
