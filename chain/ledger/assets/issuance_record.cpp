#include "chain/ledger/assets/issuance_record.hpp"

#include <string_view>

#include "chain/ledger/governance/issuance_fee_parameters.hpp"
#include "chain/proofs/notes/hasher.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/utf8.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

constexpr std::string_view MAGIC = "PMIS";
constexpr std::uint16_t VERSION = 1;
constexpr std::size_t LEAST_BYTES = 9637;  // a record without name and proof
constexpr std::size_t NAME_LIMIT = 256;
static_assert(IssuanceRecord::MOST_BYTES ==
              LEAST_BYTES + NAME_LIMIT + IssuanceRecord::MOST_PROOF_BYTES);

constexpr std::string_view NOT_CONFIGURED = "issuance destination and policy are not configured";

const crypto::HashContext FEE_RSEED("pelmira native issuance fee note randomness v1");

Result<proofs::Digest> read_digest(ByteView bytes, std::string_view refusal) {
  const auto digest = proofs::Digest::from_bytes(bytes.first<proofs::Digest::BYTES>());
  if (!digest) return fail(std::string(refusal));
  return *digest;
}

std::unexpected<Error> refuse(std::string_view what, proofs::IssuanceError error) {
  return fail(std::string(what) + ": " + std::string(text(error)));
}

}  // namespace

Result<ActiveIssuancePolicy> ActiveIssuancePolicy::create(
    const proofs::PaymentAddress& fee_destination, std::uint64_t fee_atoms) {
  if (!GOVERNED_ISSUANCE_FEE.check_amount(fee_atoms) ||
      fee_destination.owner() == proofs::Digest()) {
    return fail("governed issuance fee is outside the genesis bounds");
  }
  return ActiveIssuancePolicy(fee_destination, fee_atoms);
}

Result<> IssuanceRecord::validate_shape() const {
  if (declaration.version != VERSION || declaration.note_commitments.size() != NOTES ||
      declaration.note_ciphertext_digests.size() != NOTES ||
      declaration.metadata.name.size() >= NAME_LIMIT || proof.empty() ||
      proof.size() > MOST_PROOF_BYTES) {
    return fail("issuance record codec bounds");
  }
  return {};
}

Result<std::size_t> IssuanceRecord::encoded_len() const {
  KORVANE_TRY(validate_shape());
  return LEAST_BYTES + declaration.metadata.name.size() + proof.size();
}

Result<Bytes> IssuanceRecord::encode() const {
  const std::size_t length = KORVANE_TRY(encoded_len());
  ByteWriter writer(length);
  writer.text(MAGIC).u16(VERSION).bytes(declaration.network).bytes(declaration.issuer_key);
  writer.u64(declaration.sequence).bytes(declaration.asset_id).u64(declaration.public_supply);
  const auto& [name, decimals] = declaration.metadata;
  writer.u16(static_cast<std::uint16_t>(name.size())).text(name).u8(decimals);
  writer.u64(declaration.issuance_fee_atoms);
  for (std::size_t i = 0; i < NOTES; ++i) {
    writer.bytes(declaration.note_commitments[i].to_bytes());
    writer.bytes(declaration.note_ciphertext_digests[i]).bytes(ciphertexts[i]);
  }
  writer.bytes(signature).bytes(fee_commitment.to_bytes()).bytes(fee_rho.to_bytes());
  writer.u32(static_cast<std::uint32_t>(proof.size())).bytes(proof);
  return std::move(writer).take();
}

Result<IssuanceRecord> IssuanceRecord::decode(ByteView bytes) {
  if (bytes.size() > MOST_BYTES) return fail("issuance byte limit");
  ByteReader reader(bytes, "truncated issuance");
  const ByteView magic = KORVANE_TRY(reader.take(MAGIC.size()));
  if (text_of(magic) != MAGIC) return fail("issuance codec version");
  const std::uint16_t version = KORVANE_TRY(reader.u16());
  if (version != VERSION) return fail("issuance codec version");

  IssuanceRecord record;
  proofs::IssuanceDeclaration& declaration = record.declaration;
  declaration.version = VERSION;
  declaration.network = KORVANE_TRY(reader.fixed<32>());
  declaration.issuer_key = KORVANE_TRY(reader.fixed<1952>());
  declaration.sequence = KORVANE_TRY(reader.u64());
  const Id asset_id = KORVANE_TRY(reader.fixed<32>());
  declaration.asset_id = {asset_id};
  declaration.public_supply = KORVANE_TRY(reader.u64());
  const std::uint16_t name_length = KORVANE_TRY(reader.u16());
  if (name_length >= NAME_LIMIT) return fail("issuance metadata byte limit");
  const ByteView name = KORVANE_TRY(reader.take(name_length));
  if (!is_utf8(name)) return fail("issuance metadata UTF-8");
  declaration.metadata.name = text_of(name);
  declaration.metadata.decimals = KORVANE_TRY(reader.u8());
  declaration.issuance_fee_atoms = KORVANE_TRY(reader.u64());
  for (auto& ciphertext : record.ciphertexts) {
    const ByteView commitment = KORVANE_TRY(reader.take(proofs::Digest::BYTES));
    const auto digest = KORVANE_TRY(read_digest(commitment, "issuance commitment encoding"));
    declaration.note_commitments.push_back(digest);
    const Id ciphertext_digest = KORVANE_TRY(reader.fixed<32>());
    declaration.note_ciphertext_digests.push_back(ciphertext_digest);
    ciphertext = KORVANE_TRY(reader.fixed<proofs::PaymentCiphertext::BYTES>());
  }
  record.signature = KORVANE_TRY(reader.fixed<3309>());
  const ByteView fee_commitment = KORVANE_TRY(reader.take(proofs::Digest::BYTES));
  const ByteView fee_rho = KORVANE_TRY(reader.take(proofs::Digest::BYTES));
  const std::uint32_t proof_length = KORVANE_TRY(reader.u32());
  if (proof_length == 0 || proof_length > MOST_PROOF_BYTES || proof_length != reader.remaining()) {
    return fail("issuance proof byte limit");
  }
  record.fee_commitment =
      KORVANE_TRY(read_digest(fee_commitment, "noncanonical issuance fee commitment"));
  record.fee_rho = KORVANE_TRY(read_digest(fee_rho, "noncanonical issuance fee rho"));
  const ByteView proof = KORVANE_TRY(reader.take(proof_length));
  record.proof.assign(proof.begin(), proof.end());
  return record;
}

proofs::Note IssuanceRecord::fee_note_for(const proofs::Digest& owner, std::uint64_t fee) const {
  return {proofs::DUV_ASSET_ID, owner, fee, 0, fee_rho, fee_rseed(declaration.binding())};
}

Result<proofs::Note> IssuanceRecord::fee_note(const FixedBytes<48>& fee_owner) const {
  const auto owner = KORVANE_TRY(read_digest(fee_owner, "invalid issuance fee owner"));
  return fee_note_for(owner, FIXED_ISSUANCE_FEE.genesis);
}

Result<proofs::Note> IssuanceRecord::public_fee_note(const ActiveIssuancePolicy& policy) const {
  if (declaration.issuance_fee_atoms != policy.fee_atoms()) {
    return fail("issuance fee amount differs from frozen governance");
  }
  return fee_note_for(policy.fee_destination().owner(), policy.fee_atoms());
}

Result<> IssuanceRecord::validate(const Id& network,
                                  const std::optional<IssuanceConfig>& config) const {
  if (!config) return fail(std::string(NOT_CONFIGURED));
  const proofs::Note note = KORVANE_TRY(fee_note(config->fee_owner));
  return validate_against(network, config, FIXED_ISSUANCE_FEE.genesis, note);
}

Result<> IssuanceRecord::validate_with_policy(const Id& network,
                                              const std::optional<IssuanceConfig>& config,
                                              const ActiveIssuancePolicy& policy) const {
  const proofs::Note note = KORVANE_TRY(public_fee_note(policy));
  return validate_against(network, config, policy.fee_atoms(), note);
}

Result<> IssuanceRecord::validate_against(const Id& network,
                                          const std::optional<IssuanceConfig>& config,
                                          std::uint64_t required_fee,
                                          const proofs::Note& fee_note) const {
  KORVANE_TRY(validate_shape());
  if (!config) return fail(std::string(NOT_CONFIGURED));
  KORVANE_TRY(config->validate());
  constexpr std::size_t CIPHERTEXT_BYTES = proofs::PaymentCiphertext::BYTES;
  const proofs::IssuancePolicy policy{NOTES, config->metadata_limit, CIPHERTEXT_BYTES,
                                      required_fee};
  if (const auto valid = declaration.validate(network, VERSION, policy); !valid) {
    return refuse("invalid issuance declaration", valid.error());
  }
  if (!crypto::ml_dsa_verify(declaration.issuer_key, "pelmira asset issuance v1",
                             declaration.canonical_bytes(), signature)) {
    return refuse("invalid issuance signature", proofs::IssuanceError::invalid_signature);
  }
  const std::array<ByteView, NOTES> views = {ciphertexts[0], ciphertexts[1], ciphertexts[2]};
  if (const auto valid = declaration.validate_ciphertexts(views, CIPHERTEXT_BYTES); !valid) {
    return refuse("invalid issuance ciphertext binding", valid.error());
  }
  if (proofs::Hasher::note_commitment(fee_note) != fee_commitment) {
    return fail("issuance fee output does not match declaration and fund destination");
  }
  return {};
}

proofs::Digest fee_rseed(const Id& binding) {
  FixedBytes<proofs::Digest::BYTES> output;
  FEE_RSEED.start().update(binding).finish_into(output.bytes);
  proofs::Digest rseed;
  for (std::size_t i = 0; i < proofs::Digest::ELEMENTS; ++i) {
    rseed.elements[i] = stark::Field(load_le<std::uint32_t>(output.data() + 4 * i));
  }
  return rseed;
}

}  // namespace korvane::ledger
