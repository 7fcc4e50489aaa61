#include "chain/proofs/notes/slot_witness.hpp"

#include <algorithm>

#include "chain/proofs/notes/recent_roots.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {
namespace {

// Returns whether inputs and outputs of this asset have the same total value. The fee counts as an
// output of the native currency.
bool conserves(const SlotWitness& slot, const AssetId& asset) {
  U128 spent = 0;
  U128 made = asset == DUV_ASSET_ID ? slot.fee : 0;
  for (const InputWitness& input : slot.inputs) {
    if (input.asset_id == asset) spent += input.value;
  }
  for (const OutputWitness& output : slot.outputs) {
    if (output.asset_id == asset) made += output.value;
  }
  return spent == made;
}

}  // namespace

Note SlotWitness::output_note(const std::array<Digest, 2>& nullifiers, std::size_t output) const {
  const OutputWitness& made = outputs[output];
  return {made.asset_id,
          made.owner,
          made.value,
          made.unlock_height,
          Hasher::output_rho(nullifiers[0], nullifiers[1], output),
          made.rseed};
}

PublicInputs SlotWitness::public_inputs() const {
  PublicInputs result;
  for (std::size_t i = 0; i < inputs.size(); ++i) {
    result.nullifiers[i] = Hasher::nullifier(*inputs[i].nullifier_key, inputs[i].rho);
  }
  for (std::size_t j = 0; j < outputs.size(); ++j) {
    result.output_commitments[j] = Hasher::note_commitment(output_note(result.nullifiers, j));
  }
  result.anchor = anchor;
  result.fee_commitment = Hasher::fee_commitment(fee, fee_blind);
  return result;
}

Result<PublicInputs> SlotWitness::check_with_base_fee(std::uint64_t base_fee) const {
  for (const InputWitness& input : inputs) {
    if (input.path.size() != TREE_DEPTH) return fail("path length");
    if (input.dummy) {
      if (input.value != 0) return fail("dummy input with value");
    } else if (Hasher::merkle_root(Hasher::note_commitment(input.note()), input.path) != anchor) {
      return fail("merkle root");
    }
  }

  const PublicInputs result = public_inputs();
  if (result.nullifiers[0] == result.nullifiers[1]) return fail("duplicate nullifier");

  for (const OutputWitness& output : outputs) {
    if (output.asset_id == DUV_ASSET_ID && output.value != 0 &&
        output.value < LEAST_NATIVE_OUTPUT) {
      return fail("below minimum deposit");
    }
  }

  const unsigned times = inputs[0].dummy && inputs[1].dummy ? 0 : fee_is_priority ? 4 : 1;
  if (fee != U128{base_fee} * times) return fail("fee tier");

  for (const AssetId& asset : {DUV_ASSET_ID, inputs[0].asset_id, inputs[1].asset_id,
                               outputs[0].asset_id, outputs[1].asset_id, outputs[2].asset_id}) {
    if (!conserves(*this, asset)) return fail("per-asset value conservation");
  }
  return result;
}

Result<CheckedWitness> TransactionWitness::check_with_height(const Digest& root,
                                                             std::uint64_t snapshot_height) const {
  if (anchor_path.size() != ANCHOR_DEPTH) return fail("anchor path length");
  if (std::ranges::any_of(slot.outputs, [](const auto& made) { return made.unlock_height != 0; })) {
    return fail("ordinary output must be unlocked");
  }
  if (anchors_root() != root) return fail("anchor not in accumulator");
  for (const InputWitness& input : slot.inputs) {
    if (!input.dummy && input.unlock_height > snapshot_height) return fail("unlock height");
  }
  const PublicInputs inputs = KORVANE_TRY(slot.check_with_base_fee(base_fee));
  return CheckedWitness{inputs.content_hash(ciphertext_digest), slot.fee, root};
}

}  // namespace korvane::proofs
