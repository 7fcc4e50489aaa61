#include <gtest/gtest.h>
#include <openssl/err.h>

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/crypto/keys/ed25519.hpp"
#include "foundation/crypto/keys/ml_dsa.hpp"
#include "foundation/crypto/keys/ml_kem.hpp"

namespace korvane::crypto {
namespace {

// N bytes that count up from `first`.
template <std::size_t N>
FixedBytes<N> counting(std::uint8_t first = 0) {
  FixedBytes<N> bytes;
  for (std::size_t i = 0; i < N; ++i) bytes.bytes[i] = static_cast<std::uint8_t>(first + i);
  return bytes;
}

// RFC 8032, test 1.
Ed25519Key signer() {
  return Ed25519Key(
      from_hex<32>("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60")->bytes);
}

TEST(Ed25519, GivesThePublishedSignature) {
  const Ed25519Key key = signer();
  EXPECT_EQ(to_hex(key.public_key()),
            "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
  const auto signature = key.sign({});
  EXPECT_EQ(to_hex(signature),
            "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e06522490155"
            "5fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b");
  EXPECT_TRUE(ed25519_verify(key.public_key(), {}, signature));
  EXPECT_FALSE(ed25519_verify(key.public_key(), bytes_of("x"), signature));
}

TEST(Ed25519, RefusesWhatFitsWithoutTheSecret) {
  // The neutral point as key and as signature point, with the scalar zero, satisfies the equation
  // for every message. So does the second form of the neutral point.
  for (const std::string& neutral :
       {"01" + std::string(62, '0'), "ee" + std::string(60, 'f') + "7f"}) {
    const auto signature = *from_hex<64>(neutral + std::string(64, '0'));
    EXPECT_FALSE(ed25519_verify(*from_hex<32>(neutral), bytes_of("any message"), signature))
        << neutral;
  }
  // A valid signature, with the order of the group added to its scalar.
  const Ed25519Key key = signer();
  auto signature = key.sign(bytes_of("message"));
  ASSERT_TRUE(ed25519_verify(key.public_key(), bytes_of("message"), signature));
  const auto order =
      *from_hex<32>("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010");
  unsigned carry = 0;
  for (std::size_t i = 0; i < 32; ++i) {
    carry += unsigned{signature.bytes[32 + i]} + order.bytes[i];
    signature.bytes[32 + i] = static_cast<std::uint8_t>(carry);
    carry >>= 8;
  }
  EXPECT_FALSE(ed25519_verify(key.public_key(), bytes_of("message"), signature));
}

TEST(Ed25519, KnowsSoundKeys) {
  EXPECT_TRUE(ed25519_key_is_sound(signer().public_key()));
  for (const auto* unsound : {
           "0100000000000000000000000000000000000000000000000000000000000000",  // order 1
           "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f",  // order 2
           "0000000000000000000000000000000000000000000000000000000000000000",  // order 4
           "26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05",  // order 8
           "0200000000000000000000000000000000000000000000000000000000000000",  // not on the curve
       }) {
    EXPECT_FALSE(ed25519_key_is_sound(*from_hex<32>(unsound))) << unsound;
  }
}

// The expected values of both post-quantum algorithms come from a second implementation.
TEST(MlKem, GivesTheKnownKeyCiphertextAndSecrets) {
  const MlKemKey key(counting<64>().bytes);
  EXPECT_EQ(to_hex(sha256(key.public_key())),
            "0b7934c83125c788995e2ba6bd761e33046b3e40571be53e023309a29f398cc9");
  auto encapsulated = ml_kem_encapsulate(key.public_key(), counting<32>(100).bytes);
  ASSERT_TRUE(encapsulated);
  EXPECT_EQ(to_hex(sha256(encapsulated->ciphertext)),
            "57fe559432dbb3c5547c73f155820622f7efdd532e4330360a36ebf7d2ddec55");
  EXPECT_EQ(to_hex(encapsulated->secret),
            "c5a74110c158acbaf9c01deb86fa6cc10c14533feda54bec1fdd000d61f07e4e");
  EXPECT_EQ(key.decapsulate(encapsulated->ciphertext), encapsulated->secret);

  encapsulated->ciphertext.bytes[0] ^= 1;
  EXPECT_EQ(to_hex(key.decapsulate(encapsulated->ciphertext)),
            "bb28c25ed3222c13ce49d65f663f1c9f148565a664747e142f1abe06f33f4826");
}

TEST(MlKem, RefusesKeysOutOfRange) {
  const MlKemPublicKey sound = MlKemKey(counting<64>().bytes).public_key();
  EXPECT_TRUE(ml_kem_key_is_sound(sound));
  for (const std::size_t coefficient : {0u, 1u, 400u, 767u}) {
    for (const unsigned value : {3328u, 3329u, 4095u}) {  // the modulus is 3329
      MlKemPublicKey key = sound;
      std::uint8_t* const pair = key.data() + coefficient / 2 * 3;
      if (coefficient % 2 == 0) {
        pair[0] = static_cast<std::uint8_t>(value);
        pair[1] = static_cast<std::uint8_t>((pair[1] & 0xf0) | value >> 8);
      } else {
        pair[1] = static_cast<std::uint8_t>((pair[1] & 0x0f) | (value & 0xf) << 4);
        pair[2] = static_cast<std::uint8_t>(value >> 4);
      }
      EXPECT_EQ(ml_kem_key_is_sound(key), value < 3329) << coefficient << " " << value;
      EXPECT_EQ(ml_kem_encapsulate(key, counting<32>().bytes).has_value(), value < 3329)
          << coefficient << " " << value;
    }
  }
  EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST(MlDsa, GivesTheKnownKeyAndSignatures) {
  const MlDsaKey key(counting<32>().bytes);
  EXPECT_EQ(to_hex(sha256(key.public_key())),
            "d666806e11cee19a7c989f7445f90dd419cf4d2d51db8c0fdb4c0f0a542238c9");
  const ByteView message = bytes_of("message");
  const struct {
    std::string_view context;
    Id randomness;
    std::string signature;
  } cases[] = {
      {"context v1", counting<32>(7),
       "1fbf7dabe9c67915468304811e6b675adef35725e4e05685fc09896cc08d34de"},
      {"context v1", {}, "5b5b6e2eb870ae9858918b0261df8a18d315baf6fce70f094621be1a859d0a7e"},
      {{}, {}, "528fbdd2627565d4bf5caede411725759b235999ce0d91a92a3eaba020906ef4"},
  };
  for (const auto& [context, randomness, expected] : cases) {
    auto signature = key.sign(context, message, randomness.bytes);
    EXPECT_EQ(to_hex(sha256(signature)), expected);
    EXPECT_TRUE(ml_dsa_verify(key.public_key(), context, message, signature));
    EXPECT_FALSE(ml_dsa_verify(key.public_key(), "context v2", message, signature));
    EXPECT_FALSE(ml_dsa_verify(key.public_key(), context, bytes_of("massage"), signature));
    signature.bytes[40] ^= 1;
    EXPECT_FALSE(ml_dsa_verify(key.public_key(), context, message, signature));
  }
  EXPECT_FALSE(ml_dsa_verify({}, "", message, {}));
  // An error that is left here would look like a failure of the next TLS connection on this thread.
  EXPECT_EQ(ERR_peek_error(), 0u);
}

}  // namespace
}  // namespace korvane::crypto
