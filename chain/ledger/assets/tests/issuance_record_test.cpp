#include "chain/ledger/assets/issuance_record.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/testing/governors.hpp"
#include "chain/ledger/testing/issuer.hpp"
#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

const Id RECORD_NETWORK{{1, 2, 3}};
const Issuer ISSUER;
const proofs::Digest FEE_OWNER = proofs::digest_from(70);
const std::optional<IssuanceConfig> CONFIG = IssuanceConfig{FEE_OWNER.to_bytes(), 256, 4};

}  // namespace

TEST(IssuanceRecord, HasOneEncoding) {
  IssuanceRecord record = ISSUER.issue(RECORD_NETWORK, 1, FEE_OWNER).record;
  const Bytes small = record.encode().value();
  EXPECT_EQ(small.size(), 9637u + 7 + 1);
  EXPECT_EQ(IssuanceRecord::decode(small), record);

  record.declaration.metadata.name = std::string(255, 'n');
  record.proof.resize(524288);
  const Bytes large = record.encode().value();
  EXPECT_EQ(large.size(), 534180u);
  EXPECT_EQ(record.encoded_len(), large.size());
  EXPECT_EQ(IssuanceRecord::decode(large), record);
  record.declaration.metadata.name += 'n';
  EXPECT_EQ(refusal(record.encode()), "issuance record codec bounds");

  constexpr std::size_t NAME = 2040, NOTES = NAME + 7 + 9, SIGNATURE = NOTES + 3 * 1393,
                        FEE = SIGNATURE + 3309, PROOF = FEE + 96;
  const struct {
    std::string error;
    std::function<void(Bytes&)> apply;
  } cases[] = {
      {"issuance byte limit", [](Bytes& b) { b.resize(534182); }},
      {"truncated issuance", [](Bytes& b) { b.resize(3); }},
      {"truncated issuance", [](Bytes& b) { b.resize(PROOF); }},
      {"issuance codec version", [](Bytes& b) { b[0] = 'p'; }},
      {"issuance codec version", [](Bytes& b) { b[4] = 2; }},
      {"issuance metadata byte limit", [](Bytes& b) { b[NAME - 2] = 0, b[NAME - 1] = 1; }},
      {"issuance metadata UTF-8", [](Bytes& b) { b[NAME + 6] = 0xc3; }},
      {"issuance commitment encoding",
       [](Bytes& b) { std::fill_n(b.begin() + NOTES, 4, std::uint8_t{0xff}); }},
      {"noncanonical issuance fee commitment",
       [](Bytes& b) { std::fill_n(b.begin() + FEE, 4, std::uint8_t{0xff}); }},
      {"noncanonical issuance fee rho",
       [](Bytes& b) { store_le<std::uint32_t>(b.data() + FEE + 48, stark::Field::ORDER); }},
      {"issuance proof byte limit", [](Bytes& b) { b[PROOF] = 0; }},
      {"issuance proof byte limit", [](Bytes& b) { b.push_back(0); }},
      {"issuance proof byte limit",
       [](Bytes& b) {
         b.resize(PROOF + 4 + 524289);
         store_le<std::uint32_t>(b.data() + PROOF, 524289);
       }},
  };
  for (const auto& [error, apply] : cases) {
    Bytes bytes = small;
    apply(bytes);
    EXPECT_EQ(refusal(IssuanceRecord::decode(bytes)), error);
  }
}

TEST(IssuanceRecord, IsRefusedForItsFirstFault) {
  const struct {
    std::string error;
    std::function<void(IssuanceRecord&)> apply;
  } cases[] = {
      {"", [](IssuanceRecord&) {}},
      {"issuance record codec bounds", [](IssuanceRecord& record) { record.proof.clear(); }},
      {"invalid issuance declaration: WrongNetwork",
       [](IssuanceRecord& record) { record.declaration.network = {}; }},
      {"invalid issuance declaration: WrongIssuanceFee",
       [](IssuanceRecord& record) { record.declaration.issuance_fee_atoms += 1; }},
      {"invalid issuance signature: InvalidSignature",
       [](IssuanceRecord& record) { record.declaration.public_supply += 1; }},
      {"invalid issuance ciphertext binding: CiphertextBindingMismatch",
       [](IssuanceRecord& record) { record.ciphertexts[2].bytes[0] ^= 1; }},
      {"issuance fee output does not match declaration and fund destination",
       [](IssuanceRecord& record) { ISSUER.sign(record, proofs::digest_from(71)); }},
      {"issuance fee output does not match declaration and fund destination",
       [](IssuanceRecord& record) { record.fee_rho = proofs::digest_from(1); }},
  };
  for (const auto& [error, apply] : cases) {
    IssuanceRecord record = ISSUER.issue(RECORD_NETWORK, 1, FEE_OWNER).record;
    apply(record);
    EXPECT_EQ(refusal(record.validate(RECORD_NETWORK, CONFIG)), error);
  }
  const IssuanceRecord record = ISSUER.issue(RECORD_NETWORK, 1, FEE_OWNER).record;
  EXPECT_EQ(refusal(record.validate(RECORD_NETWORK, {})),
            "issuance destination and policy are not configured");
  const std::optional<IssuanceConfig> short_names = IssuanceConfig{FEE_OWNER.to_bytes(), 7, 4};
  EXPECT_EQ(refusal(record.validate(RECORD_NETWORK, short_names)),
            "invalid issuance declaration: MetadataLimit");
}

TEST(IssuanceRecord, PaysTheGovernedFee) {
  const proofs::PaymentAddress address = unread_address(1);
  const struct {
    std::uint64_t fee;
    bool allowed;
  } fees[] = {{99999999, false}, {100000000, true}, {1000000000000, true}, {1000000000001, false}};
  for (const auto& [fee, allowed] : fees) {
    EXPECT_EQ(refusal(ActiveIssuancePolicy::create(address, fee)),
              allowed ? "" : "governed issuance fee is outside the genesis bounds");
  }
  const auto policy = ActiveIssuancePolicy::create(address, 100000000).value();
  const IssuanceRecord cheap = ISSUER.issue(RECORD_NETWORK, 1, address.owner(), 100000000).record;
  EXPECT_EQ(refusal(cheap.validate_with_policy(RECORD_NETWORK, CONFIG, policy)), "");
  EXPECT_EQ(refusal(ISSUER.issue(RECORD_NETWORK, 1, address.owner())
                        .record.validate_with_policy(RECORD_NETWORK, CONFIG, policy)),
            "issuance fee amount differs from frozen governance");
}

}  // namespace korvane::ledger
