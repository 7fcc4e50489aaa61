#include <gtest/gtest.h>

#include <set>

#include "chain/addresses/recipient_chain.hpp"
#include "desktop/wallet_engine/keys/wallet_keys.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/crypto/passwords/recovery_words.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::wallet_engine {
namespace {

Id filled(std::uint8_t value) {
  Id id;
  id.bytes.fill(value);
  return id;
}

const Id NETWORK = filled(0x22);
constexpr std::string_view PASSWORD = " seven brown owls drink tea ";

SecretArray<32> counting_seed() {
  SecretArray<32> seed;
  for (std::uint8_t i = 0; i < 32; ++i) seed.data()[i] = static_cast<std::uint8_t>(i + 1);
  return seed;
}

SecretBytes secret(std::string_view text) { return SecretBytes(bytes_of(text)); }

// The expected values come from other libraries.
TEST(WalletKeys, AreTheKnownOnes) {
  const WalletKeys keys = WalletKeys::from_seed(NETWORK, counting_seed(), 0).value();
  EXPECT_EQ(
      to_hex(keys.address().owner().to_bytes()),
      "7442e14063cbb5490b93841ca31b3330c695f61c1e74a176d12a5558b01ee835294e3216721eaa5eb31ead0"
      "eadd11024");
  const auto address = addresses::address_bytes(keys.address());
  EXPECT_EQ(to_hex(crypto::blake3(address)),
            "702cd1d7cc7c7637935878144a5c95d1a47e507e468c1abfe08526c57e3fd42b");
  const std::string text = addresses::full_address_text(NETWORK, address).value();
  EXPECT_EQ(to_hex(crypto::blake3(bytes_of(text))),
            "84af3a87462968373265a42302b3f9df0ef645775f81635700674da446bb16bb");
  EXPECT_EQ(addresses::commitment_text(NETWORK, addresses::commitment(NETWORK, address)),
            "pevs1ah3nilukzmtlhdrfxgzc3beq2b32clvwix63a63yviqkmvziu7hoxfhjtr7jic5cg4");
  const SecretBytes words = crypto::recovery_words(counting_seed().view());
  EXPECT_TRUE(words.text().starts_with("absurd "));
  EXPECT_TRUE(words.text().ends_with(" beyond"));
  const addresses::Chain chain{NETWORK, filled(0x33)};
  EXPECT_EQ(chain.from_full(text)->short_address,
            "pe1pc0acp4pfk4k58kvh5wmkwp76ef2lrm2ptyy0knl6hmdfavg7p47qddr3tk");
}

TEST(WalletKeys, DependOnAllThreeInputs) {
  const SecretArray<32> seed = counting_seed();
  const WalletKeys keys = WalletKeys::from_seed(NETWORK, seed, 0).value();
  const std::pair<Id, std::uint32_t> others[] = {{NETWORK, 1}, {filled(0x23), 0}};
  for (const auto& [network, account] : others) {
    const WalletKeys other = WalletKeys::from_seed(network, seed, account).value();
    EXPECT_NE(*other.spend_key(), *keys.spend_key());
    EXPECT_NE(other.address().encapsulation_key(), keys.address().encapsulation_key());
    EXPECT_FALSE(other.change_secret().bytes == keys.change_secret().bytes);
    EXPECT_FALSE(other.scheduling_key() == keys.scheduling_key());
  }
  EXPECT_EQ(refusal(WalletKeys::from_seed({}, seed, 0)),
            "wallet requires a nonzero engineering network ID");
}

TEST(WalletMaterial, ComesBackFromItsWordsAndItsFile) {
  const WalletMaterial created = WalletMaterial::generate(NETWORK, 7).value();
  const WalletMaterial restored = WalletMaterial::restore(NETWORK, 7, created.words()).value();
  EXPECT_EQ(restored.entropy(), created.entropy());

  const auto sealed = created.seal(PASSWORD).value();
  EXPECT_NE(created.seal(PASSWORD), sealed);
  const WalletMaterial opened = WalletMaterial::open(sealed, PASSWORD, NETWORK).value();
  EXPECT_EQ(opened.entropy(), created.entropy());
  EXPECT_EQ(opened.network(), NETWORK);
  EXPECT_EQ(opened.account(), 7u);

  const std::string wrong = "Incorrect device password or damaged wallet file.";
  const std::string_view without_space = PASSWORD.substr(1);
  EXPECT_EQ(refusal(WalletMaterial::open(sealed, without_space, NETWORK)), wrong);
  for (const std::size_t at : {8u, 24u, 48u, 131u}) {
    auto damaged = sealed;
    damaged.bytes[at] ^= 1;
    EXPECT_EQ(refusal(WalletMaterial::open(damaged, PASSWORD, NETWORK)), wrong) << at;
  }
  EXPECT_EQ(refusal(WalletMaterial::open(sealed, PASSWORD, filled(1))),
            "Encrypted wallet belongs to a different network.");
  EXPECT_EQ(refusal(WalletMaterial::open(ByteView(sealed).first(131), PASSWORD, NETWORK)),
            "Invalid native V1 encrypted wallet file.");
  EXPECT_EQ(refusal(WalletMaterial::open(sealed, "", NETWORK)),
            "Device password must contain 1 to 1024 UTF-8 bytes.");
  EXPECT_EQ(refusal(created.seal("password1")),
            "This password is too common or repetitive. Choose a unique passphrase.");
}

TEST(WalletMaterial, WordsAreReadInOneFormOnly) {
  std::string words;
  for (int i = 0; i < 23; ++i) words += "abandon ";
  const std::string form =
      "Enter exactly 24 lowercase English recovery words separated by single spaces.";
  const struct {
    std::string words, refusal;
  } cases[] = {
      {words + "art", ""},
      {" " + words + "art", form},
      {words + "Art", form},
      {words.substr(8) + "art", form},
      {words + "about", "Invalid recovery words or checksum."},
      {words.substr(8) + " art", "Invalid recovery words or checksum."},
      {"abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon "
       "            about",
       "V1 recovery requires 256 bits of entropy."},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(refusal(WalletMaterial::restore(NETWORK, 0, secret(text))), expected) << text;
  }
  EXPECT_EQ(refusal(WalletMaterial::restore({}, 0, secret(words + "art"))),
            "A nonzero native network ID is required.");

  const SecretBytes known =
      WalletMaterial::restore(NETWORK, 0, secret(words + "art")).value().words();
  EXPECT_EQ(known.text(), words + "art");
}

TEST(Challenge, AsksForThreeDifferentWords) {
  std::set<std::uint8_t> seen;
  for (int i = 0; i < 300; ++i) {
    const auto places = challenge().value();
    EXPECT_EQ((std::set<std::uint8_t>{places.begin(), places.end()}.size()), 3u);
    seen.insert(places.begin(), places.end());
  }
  EXPECT_EQ(*seen.begin(), 1);
  EXPECT_EQ(*seen.rbegin(), 24);
}

}  // namespace
}  // namespace korvane::wallet_engine
