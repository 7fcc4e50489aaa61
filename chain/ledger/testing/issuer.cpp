#include "chain/ledger/testing/issuer.hpp"

#include "chain/proofs/notes/hasher.hpp"
#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/crypto/hashing/blake3.hpp"

namespace korvane::ledger {

Issuer::Issuer()
    : key_(Id{{'i', 's', 's', 'u', 'e', 'r'}}.bytes),
      recipient_(proofs::RecipientViewKey::from_seed(proofs::digest_from(50), {}).value()) {}

Issue Issuer::issue(const Id& network, std::uint64_t sequence, const proofs::Digest& fee_owner,
                    std::uint64_t fee_atoms) const {
  Issue issue;
  proofs::IssuanceDeclaration& declaration = issue.record.declaration;
  declaration.network = network;
  declaration.version = 1;
  declaration.issuer_key = key_.public_key();
  declaration.sequence = sequence;
  declaration.asset_id = proofs::derive_asset_id(network, key_.public_key(), sequence);
  declaration.metadata = {"Pebbles", 2};
  declaration.issuance_fee_atoms = fee_atoms;
  for (std::uint32_t i = 0; i < IssuanceRecord::NOTES; ++i) {
    const std::uint64_t value = 1000 * (i + 1);
    declaration.public_supply += value;
    const auto number = static_cast<std::uint32_t>(sequence) + i;
    issue.notes[i] = {declaration.asset_id,
                      recipient_.address().owner(),
                      value,
                      0,
                      proofs::digest_from(100 + number),
                      proofs::digest_from(200 + number)};
    declaration.note_commitments.push_back(proofs::Hasher::note_commitment(issue.notes[i]));
    issue.record.ciphertexts[i] =
        proofs::encrypt_payment_with_opening(recipient_.address(), issue.notes[i], {network})
            ->ciphertext.encode();
    declaration.note_ciphertext_digests.push_back(crypto::blake3(issue.record.ciphertexts[i]));
  }
  issue.record.fee_rho = proofs::digest_from(300 + static_cast<std::uint32_t>(sequence));
  issue.record.proof = {1};
  sign(issue.record, fee_owner);
  return issue;
}

void Issuer::sign(IssuanceRecord& record, const proofs::Digest& fee_owner) const {
  const proofs::IssuanceDeclaration& declaration = record.declaration;
  record.signature =
      key_.sign("pelmira asset issuance v1", declaration.canonical_bytes(), Id{}.bytes);
  record.fee_commitment = proofs::Hasher::note_commitment(
      {proofs::DUV_ASSET_ID, fee_owner, declaration.issuance_fee_atoms, 0, record.fee_rho,
       fee_rseed(declaration.binding())});
}

}  // namespace korvane::ledger
