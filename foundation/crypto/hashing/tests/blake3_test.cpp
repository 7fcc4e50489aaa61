#include "foundation/crypto/hashing/blake3.hpp"

#include <gtest/gtest.h>

#include "foundation/values/errors/result.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::crypto {
namespace {

const HashContext CONTEXT("BLAKE3 2019-12-27 16:29:52 test vectors context");

Bytes counting_bytes(std::size_t size) {
  Bytes bytes(size);
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i % 251);
  return bytes;
}

TEST(Blake3, GivesThePublishedValues) {
  const struct {
    std::size_t size;
    std::string plain, keyed, derived;
  } cases[] = {
      {0, "af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262",
       "92b2b75604ed3c761f9d6f62392c8a9227ad0ea3f09573e783f1498a4ed60d26",
       "2cc39783c223154fea8dfb7c1b1660f2ac2dcbd1c1de8277b0b0dd39b7e50d7d"},
      {1, "2d3adedff11b61f14c886e35afa036736dcd87a74d27b5c1510225d0f592e213",
       "6d7878dfff2f485635d39013278ae14f1454b8c0a3a2d34bc1ab38228a80c95b",
       "b3e2e340a117a499c6cf2398a19ee0d29cca2bb7404c73063382693bf66cb06c"},
      {1024, "42214739f095a406f3fc83deb889744ac00df831c10daa55189b5d121c855af7",
       "75c46f6f3d9eb4f55ecaaee480db732e6c2105546f1e675003687c31719c7ba4",
       "7356cd7720d5b66b6d0697eb3177d9f8d73a4a5c5e968896eb6a6896843027066c23b601d3ddfb39"},
  };
  for (const auto& [size, plain, keyed, derived] : cases) {
    const Bytes bytes = counting_bytes(size);
    EXPECT_EQ(to_hex(blake3(bytes)), plain);
    const auto key = bytes_of("whats the Elvish word for friend").first<32>();
    EXPECT_EQ(to_hex(keyed_blake3(key, {bytes})), keyed);
    Bytes longer(derived.size() / 2);
    CONTEXT.start().update(bytes).finish_into(longer);
    EXPECT_EQ(to_hex(longer), derived);
    EXPECT_EQ(to_hex(CONTEXT.hash(bytes)), derived.substr(0, 64));
  }
}

// Inputs of up to one chunk are hashed by code of their own, not by the running hasher.
TEST(HashContext, PartsHashLikeTheWhole) {
  const Bytes bytes = counting_bytes(3000);
  for (const std::size_t size : {0u, 1u, 63u, 64u, 65u, 128u, 1023u, 1024u, 1025u, 3000u}) {
    const ByteView whole = ByteView(bytes).first(size);
    const Id expected = CONTEXT.start().update(whole).finish();
    EXPECT_EQ(CONTEXT.hash(whole), expected) << size;
    EXPECT_EQ(CONTEXT.hash({whole.first(size / 3), whole.subspan(size / 3), {}}), expected) << size;
  }
}

TEST(HashContext, NodesOfTheTreeLeadToTheHash) {
  const Bytes bytes = counting_bytes(1000003);
  for (const std::size_t size :
       {4097u, 5120u, 8192u, 8193u, 16384u, 20481u, 65536u, 65537u, 999424u, 1000003u}) {
    const ByteView whole = ByteView(bytes).first(size);
    std::vector<Id> values(divide_rounding_up(size, HashContext::PIECE));
    CONTEXT.pieces(whole, 0, values);
    EXPECT_EQ(CONTEXT.root(values), CONTEXT.hash(whole)) << size;

    const std::size_t left = std::bit_floor(size - 1);
    const Id sides[] = {CONTEXT.subtree(whole.first(left), 0),
                        CONTEXT.subtree(whole.subspan(left), left)};
    EXPECT_EQ(CONTEXT.parent(sides[0], sides[1], true), CONTEXT.hash(whole)) << size;
    EXPECT_EQ(CONTEXT.root(sides), CONTEXT.hash(whole)) << size;
    EXPECT_EQ(CONTEXT.merge(std::span(values).first(left / HashContext::PIECE)), sides[0]) << size;

    for (const std::size_t i : {std::size_t{0}, values.size() / 2, values.size() - 1}) {
      const std::size_t from = i * HashContext::PIECE;
      const ByteView piece = whole.subspan(from, std::min(HashContext::PIECE, size - from));
      EXPECT_EQ(CONTEXT.subtree(piece, from), values[i]) << size << " " << i;
      Id later;
      CONTEXT.pieces(piece, from, {&later, 1});
      EXPECT_EQ(later, values[i]) << size << " " << i;
    }
  }
}

TEST(HashContext, RefusesWhatIsNoNode) {
  const Bytes bytes(2049);
  EXPECT_THROW(CONTEXT.subtree({}, 0), Fault);
  EXPECT_THROW(CONTEXT.subtree(ByteView(bytes).first(1), 1), Fault);
  EXPECT_THROW(CONTEXT.subtree(ByteView(bytes).first(1025), 1024), Fault);
  EXPECT_THROW(CONTEXT.subtree(bytes, 2048), Fault);
  EXPECT_THROW(CONTEXT.root(std::array{Id{}}), Fault);
}

}  // namespace
}  // namespace korvane::crypto
