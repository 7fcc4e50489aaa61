#include "chain/proofs/notes/public_inputs.hpp"

#include <algorithm>

namespace korvane::proofs {

std::array<Field, PUBLIC_INPUTS_LEN> PublicInputs::elements() const {
  std::array<Field, PUBLIC_INPUTS_LEN> result;
  auto end = result.begin();
  for (const Digest& digest :
       {nullifiers[0], nullifiers[1], output_commitments[0], output_commitments[1],
        output_commitments[2], anchor, fee_commitment}) {
    end = std::ranges::copy(digest.elements, end).out;
  }
  return result;
}

std::array<Field, CONTENT_HASH_LEN> PublicInputs::content_hash(const Id& ciphertext_digest) const {
  const auto ciphertexts = byte_limbs(ciphertext_digest.bytes);
  Block first{}, rest{};
  std::copy_n(ciphertexts.begin(), first.size(), first.begin());
  std::copy(ciphertexts.begin() + first.size(), ciphertexts.end(), rest.begin());

  Sponge sponge(TAG_CONTENT, 7, nullifiers[0].elements);
  sponge.absorb(nullifiers[1].elements);
  for (const Digest& commitment : output_commitments) sponge.absorb(commitment.elements);
  sponge.absorb(first).absorb(rest);

  std::array<Field, CONTENT_HASH_LEN> result;
  auto end = std::ranges::copy(sponge.digest().elements, result.begin()).out;
  while (end != result.end()) {
    sponge.absorb(Block{});
    end = std::ranges::copy(sponge.digest().elements, end).out;
  }
  return result;
}

TransactionStatement statement_for(const std::array<Digest, 2>& nullifiers,
                                   const std::array<Digest, 3>& commitments,
                                   const Id& ciphertext_digest, const Digest& fee_commitment,
                                   const Digest& root, std::uint64_t snapshot_height) {
  const PublicInputs inputs{nullifiers, commitments, {}, fee_commitment};
  TransactionStatement statement;
  auto end = std::ranges::copy(inputs.content_hash(ciphertext_digest), statement.begin()).out;
  end = std::ranges::copy(fee_commitment.elements, end).out;
  *end++ = Field(1);
  end = std::ranges::copy(root.elements, end).out;
  std::ranges::copy(limbs(snapshot_height), end);
  return statement;
}

}  // namespace korvane::proofs
