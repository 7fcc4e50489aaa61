#include "chain/proofs/notes/issuance_declaration.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/crypto/hashing/blake3.hpp"

namespace korvane::proofs {
namespace {

const Bytes CIPHERTEXTS[] = {Bytes(1313, 1), Bytes(1313, 2), Bytes(1313, 3)};
const std::vector<ByteView> CIPHERTEXT_VIEWS(std::begin(CIPHERTEXTS), std::end(CIPHERTEXTS));
constexpr IssuancePolicy POLICY{3, 18, 1313, 5'000'000};

IssuanceDeclaration example_declaration() {
  IssuanceDeclaration result;
  result.network.bytes.fill(0x11);
  result.version = 1;
  result.issuer_key.bytes.fill(0x22);
  result.sequence = 0x0807060504030201;
  result.asset_id = derive_asset_id(result.network, result.issuer_key, result.sequence);
  result.public_supply = 1'000'000;
  result.metadata = {"seventeen letters", 6};
  result.issuance_fee_atoms = 5'000'000;
  for (std::uint32_t i = 0; i < 3; ++i) result.note_commitments.push_back(digest_from(i + 1));
  for (const Bytes& each : CIPHERTEXTS) {
    result.note_ciphertext_digests.push_back(crypto::blake3(each));
  }
  return result;
}

}  // namespace

TEST(IssuanceDeclaration, HasOneByteForm) {
  const IssuanceDeclaration declaration = example_declaration();
  const Bytes bytes = declaration.canonical_bytes();
  ASSERT_EQ(bytes.size(), 2099u + 17 + 48 * 3 + 8 + 32 * 3);
  // Where each field begins, and its first bytes.
  const struct {
    std::size_t offset;
    std::string hex;
  } fields[] = {
      {0, to_hex(bytes_of("pelmira asset issuance declaration v1")) + "00" + "11"},
      {69,
       "11"
       "01000000"
       "22"},
      {2025,
       "22"
       "0102030405060708" +
           to_hex(declaration.asset_id)},
      {2066,
       "40420f0000000000"
       "1100000000000000" +
           to_hex(bytes_of("seventeen letters")) + "06"},
      {2100,
       "404b4c0000000000"
       "0300000000000000" +
           to_hex(digest_from(1).to_bytes())},
      {2260, "0300000000000000" + to_hex(declaration.note_ciphertext_digests[0])},
  };
  for (const auto& [offset, hex] : fields) {
    EXPECT_EQ(to_hex(ByteView(bytes).subspan(offset, hex.size() / 2)), hex);
  }

  EXPECT_EQ(to_hex(declaration.asset_id),
            "3d63ffc743a01a90de20b0163f9423eabb0edff35f3a276c4daced9b93dc58ac");
  EXPECT_EQ(to_hex(declaration.binding()),
            "392789a9a240cbd7a03fbe7e3cd34814cf1ce8632c9f689dc644de30ef6ca58b");

  const auto inputs = declaration.public_inputs();
  ASSERT_EQ(inputs.size(), 36u + 12 * 3);
  const auto binding = byte_limbs(crypto::blake3(bytes).bytes);
  EXPECT_TRUE(std::equal(binding.begin(), binding.end(), inputs.begin() + 20));
  EXPECT_EQ(inputs[16], Field(1'000'000 % 65536));
  EXPECT_EQ(inputs[48], digest_from(2).elements[0]);
}

TEST(IssuanceDeclaration, IsRefusedForItsFirstFault) {
  using enum IssuanceError;
  // Each spoils the declaration further, and its fault is reported before those above it.
  const struct {
    std::function<void(IssuanceDeclaration&)> spoil;
    IssuanceError error;
  } cases[] = {
      {[](auto& d) { d.note_commitments[2] = d.note_commitments[0]; }, duplicate_note_commitment},
      {[](auto& d) { d.note_ciphertext_digests.pop_back(); }, ciphertext_count_mismatch},
      {[](auto& d) { d.issuance_fee_atoms -= 1; }, wrong_issuance_fee},
      {[](auto& d) { d.metadata.name += "."; }, metadata_limit},
      {[](auto& d) { d.note_commitments.push_back(digest_from(4)); }, note_limit},
      {[](auto& d) { d.note_commitments.clear(); }, note_limit},
      {[](auto& d) { d.public_supply = 0; }, zero_supply},
      {[](auto& d) { d.sequence += 1; }, asset_id_mismatch},
      {[](auto& d) { d.asset_id = DUV_ASSET_ID; }, reserved_duv_asset},
      {[](auto& d) { d.version = 2; }, wrong_version},
      {[](auto& d) { d.network.bytes[0] = 0; }, wrong_network},
  };
  IssuanceDeclaration declaration = example_declaration();
  const Id network = declaration.network;
  EXPECT_TRUE(declaration.validate(network, 1, POLICY));
  for (const auto& [spoil, error] : cases) {
    spoil(declaration);
    const auto result = declaration.validate(network, 1, POLICY);
    EXPECT_EQ(result ? "" : text(result.error()), text(error));
  }
}

TEST(IssuanceDeclaration, BindsItsCiphertextsInOrder) {
  const IssuanceDeclaration declaration = example_declaration();
  const auto checked = [&](std::vector<ByteView> ciphertexts, std::size_t most = 1313) {
    const auto result = declaration.validate_ciphertexts(ciphertexts, most);
    return result ? "" : text(result.error());
  };
  const auto& all = CIPHERTEXT_VIEWS;
  EXPECT_EQ(checked(all), "");
  EXPECT_EQ(checked({all[1], all[0], all[2]}), "CiphertextBindingMismatch");
  EXPECT_EQ(checked({all[0], all[1]}), "CiphertextCountMismatch");
  EXPECT_EQ(checked({all[0], all[1], {}}), "CiphertextLimit");
  EXPECT_EQ(checked(all, 1312), "CiphertextLimit");
}

}  // namespace korvane::proofs
