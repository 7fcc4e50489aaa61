#include "foundation/crypto/sealing/sealing.hpp"

#include <gtest/gtest.h>
#include <openssl/err.h>
#include <sodium.h>

namespace korvane::crypto {
namespace {

const Id KEY = *from_hex<32>("808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f");
const SealNonce NONCE = *from_hex<24>("404142434445464748494a4b4c4d4e4f5051525354555657");

Bytes pattern(std::size_t size) {
  Bytes bytes(size);
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 7);
  return bytes;
}

TEST(Seal, GivesTheBytesOfXChaCha20Poly1305) {
  for (const std::size_t size : {0u, 1u, 63u, 64u, 65u, 1000u, 65536u, 1000003u}) {
    const Bytes plaintext = pattern(size);
    const Bytes associated = pattern(size % 40);
    Bytes expected(size + SEAL_TAG);
    crypto_aead_xchacha20poly1305_ietf_encrypt(expected.data(), nullptr, plaintext.data(), size,
                                               associated.data(), associated.size(), nullptr,
                                               NONCE.data(), KEY.data());
    const auto sealed = seal(KEY.bytes, NONCE, associated, plaintext);
    ASSERT_EQ(sealed, expected) << size;
    const auto opened = unseal(KEY.bytes, NONCE, associated, *sealed);
    ASSERT_TRUE(opened) << size;
    EXPECT_TRUE(equal(*opened, plaintext)) << size;

    // Seals in place, as for large files.
    Bytes buffer = plaintext;
    buffer.resize(size + SEAL_TAG);
    ASSERT_TRUE(seal_into(buffer, KEY.bytes, NONCE, associated, ByteView(buffer).first(size)));
    EXPECT_EQ(buffer, expected) << size;
    ASSERT_TRUE(unseal_into(std::span(buffer).first(size), KEY.bytes, NONCE, associated, buffer));
    EXPECT_TRUE(equal(ByteView(buffer).first(size), plaintext)) << size;
  }
}

TEST(Seal, RefusesEveryChange) {
  const Bytes associated = pattern(5);
  const Bytes sealed = *seal(KEY.bytes, NONCE, associated, pattern(100));
  const auto opens = [](const Id& key, const SealNonce& nonce, ByteView with, ByteView what) {
    const auto opened = unseal(key.bytes, nonce, with, what);
    if (!opened) {
      EXPECT_EQ(opened.error(), SealError::authentication);
    }
    return opened.has_value();
  };
  ASSERT_TRUE(opens(KEY, NONCE, associated, sealed));
  for (const std::size_t at : {0u, 99u, 100u, 115u}) {
    Bytes changed = sealed;
    changed[at] ^= 1;
    EXPECT_FALSE(opens(KEY, NONCE, associated, changed)) << at;
    Bytes opened(100, 1);
    EXPECT_FALSE(unseal_into(opened, KEY.bytes, NONCE, associated, changed));
    EXPECT_EQ(opened, Bytes(100)) << "plaintext that nobody vouches for";
  }
  for (const std::size_t at : {0u, 15u, 16u, 23u}) {
    SealNonce changed = NONCE;
    changed.bytes[at] ^= 1;
    EXPECT_FALSE(opens(KEY, changed, associated, sealed)) << at;
  }
  Id other_key = KEY;
  other_key.bytes[31] ^= 1;
  EXPECT_FALSE(opens(other_key, NONCE, associated, sealed));
  EXPECT_FALSE(opens(KEY, NONCE, ByteView(associated).first(4), sealed));
  EXPECT_FALSE(opens(KEY, NONCE, associated, ByteView(sealed).first(115)));
  EXPECT_FALSE(opens(KEY, NONCE, associated, ByteView(sealed).first(15)));
  EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST(Chunks, OpenOnlyAtTheirPlace) {
  const StreamPrefix prefix = fixed_bytes<19>(ByteView(NONCE).first<19>());
  const Bytes plaintext = pattern(CHUNK_PLAINTEXT);
  const auto sealed = encrypt_chunk(KEY.bytes, {prefix, 0x01020304, true}, {}, plaintext);
  ASSERT_TRUE(sealed);
  EXPECT_EQ(sealed->size(), 65552u);
  const auto nonce = *from_hex<24>("404142434445464748494a4b4c4d4e4f5051520102030401");
  EXPECT_EQ(sealed, seal(KEY.bytes, nonce, {}, plaintext));

  const struct {
    ChunkPlace place;
    bool opens;
  } cases[] = {
      {{prefix, 0x01020304, true}, true},
      {{prefix, 0x01020304, false}, false},
      {{prefix, 0x01020305, true}, false},
      {{{}, 0x01020304, true}, false},
  };
  for (const auto& [place, opens] : cases) {
    const auto opened = decrypt_chunk(KEY.bytes, place, {}, *sealed);
    EXPECT_EQ(opened.has_value(), opens);
    if (opened) {
      EXPECT_TRUE(equal(*opened, plaintext));
    }
  }
}

TEST(Chunks, HaveLimits) {
  EXPECT_EQ(encrypt_chunk(KEY.bytes, {}, {}, Bytes(65537)).error(), SealError::chunk_size);
  for (const std::size_t size : {0u, 15u, 65553u}) {
    EXPECT_EQ(decrypt_chunk(KEY.bytes, {}, {}, Bytes(size)).error(), SealError::chunk_size) << size;
  }
  EXPECT_TRUE(decrypt_chunk(KEY.bytes, {}, {}, *encrypt_chunk(KEY.bytes, {}, {}, {}))->empty());
}

TEST(Mac, ComparesTheWholeTag) {
  const ByteView message = bytes_of("message");
  const Id tag = mac(KEY.bytes, message);
  Bytes longer(tag.begin(), tag.end());
  longer.push_back(0);
  Id changed = tag;
  changed.bytes[31] ^= 0x80;
  EXPECT_TRUE(verify_mac(KEY.bytes, message, tag));
  for (const ByteView wrong :
       {ByteView(longer), ByteView(tag).first(31), ByteView(changed), ByteView()}) {
    EXPECT_EQ(verify_mac(KEY.bytes, message, wrong).error(), SealError::authentication)
        << wrong.size();
  }
}

TEST(Derive, SeparatesLabels) {
  const auto salt = ByteView(NONCE).first<16>();
  const auto index = derive(KEY.bytes, salt, bytes_of("KRST0001/index"));
  EXPECT_EQ(index, derive(KEY.bytes, salt, bytes_of("KRST0001/index")));
  EXPECT_FALSE(index == derive(KEY.bytes, salt, bytes_of("KRST0001/commit")));
}

TEST(Stretch, GivesTheKeyOfArgon2id) {
  Id salt;
  for (std::size_t i = 0; i < salt.size(); ++i) salt.bytes[i] = static_cast<std::uint8_t>(i);
  EXPECT_EQ(to_hex(*stretch("password", ByteView(salt).first<16>())),
            "def6fd068289b9a0cf1114f8e978a2c4dab6faef377d895b9c2d59fc93fc5653");
  EXPECT_EQ(to_hex(*stretch_with_salt("password", salt)),
            "8af46d62904bdbb312b5afff66d4262db02e8a9863c34b940c8b0ad9b0031198");
  EXPECT_EQ(stretch_with_salt("", salt).error(), SealError::invalid_password);
  EXPECT_EQ(stretch_with_salt("password", ByteView(salt).first(7)).error(),
            SealError::authentication);
  EXPECT_EQ(ERR_peek_error(), 0u);
}

}  // namespace
}  // namespace korvane::crypto
