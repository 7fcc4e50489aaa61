#include <gtest/gtest.h>

#include "foundation/crypto/hashing/blake2.hpp"
#include "foundation/crypto/hashing/hkdf.hpp"
#include "foundation/crypto/hashing/hmac.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/crypto/hashing/sha256_ending.hpp"

namespace korvane::crypto {
namespace {

TEST(Hashes, GiveThePublishedValuesOfAbc) {
  const ByteView abc = bytes_of("abc");
  const struct {
    std::string name, hash, expected;
  } cases[] = {
      {"SHA-256", to_hex(sha256(abc)),
       "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
      {"BLAKE2b", to_hex(Blake2b().update(abc).finish()),
       "ba80a53f981c4d0d6a2797b69f12f6e94c212f14685ac4b74b12bb6fdbffa2d17d87c5392aab792dc252d5de453"
       "3cc9518d38aa8dbf1925ab92386edd4009923"},
  };
  for (const auto& [name, hash, expected] : cases) EXPECT_EQ(hash, expected) << name;
}

TEST(Hashes, GoOnAfterAResult) {
  Sha256 running;
  running.update(bytes_of("ab"));
  Sha256 other = running;
  EXPECT_EQ(running.finish(), sha256(bytes_of("ab")));
  EXPECT_EQ(running.update(bytes_of("c")).finish(), sha256({bytes_of("a"), {}, bytes_of("bc")}));
  EXPECT_EQ(other.update(bytes_of("d")).finish(), sha256(bytes_of("abd")));
}

// RFC 4231, cases 2 and 6; the third is the empty key.
TEST(Hmac, GivesThePublishedValues) {
  const struct {
    Bytes key;
    std::string message, tag;
  } cases[] = {
      {Bytes{'J', 'e', 'f', 'e'}, "what do ya want for nothing?",
       "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
      {Bytes(131, 0xaa), "Test Using Larger Than Block-Size Key - Hash Key First",
       "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"},
      {Bytes{}, "", "b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad"},
  };
  for (const auto& [key, message, tag] : cases) {
    const ByteView all = bytes_of(message);
    EXPECT_EQ(to_hex(hmac_sha256(key, {all.first(all.size() / 2), all.subspan(all.size() / 2)})),
              tag);
  }
}

TEST(Sha256Ending, HashesLikeTheWholeInput) {
  for (const std::size_t size : {0u, 55u, 64u, 119u, 2162u}) {
    Bytes input(size, 7);
    Sha256Ending search(input);
    EXPECT_EQ(search.hash(), sha256(input)) << size;
    if (search.ending().empty()) continue;
    search.ending().back() = input.back() = 8;
    EXPECT_EQ(search.hash(), sha256(input)) << size;
  }
}

// RFC 5869, case 1.
TEST(Hkdf, GivesThePublishedValues) {
  const Bytes input(22, 0x0b);
  const Bytes salt = *bytes_from_hex("000102030405060708090a0b0c");
  const Bytes info = *bytes_from_hex("f0f1f2f3f4f5f6f7f8f9");
  const auto key = hkdf_extract(salt, {ByteView(input).first(4), ByteView(input).subspan(4)});
  EXPECT_EQ(to_hex(key), "077709362c2e32df0ddc3f0dc47bba6390b6c73bb50f9c3122ec844ad7c2b3e5");
  EXPECT_EQ(to_hex(hkdf(salt, input, info)),
            "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf");
}

}  // namespace
}  // namespace korvane::crypto
