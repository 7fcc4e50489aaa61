#include "chain/proofs/testing/witnesses.hpp"

#include "chain/proofs/notes/recent_roots.hpp"

namespace korvane::proofs {
namespace {

constexpr std::uint64_t HEIGHT = 70'000;
constexpr std::uint64_t BASE_FEE = 339'452;

TransactionWitness in_recent_roots(SlotWitness slot) {
  TransactionWitness witness{
      .slot = std::move(slot), .anchor_height = HEIGHT, .base_fee = BASE_FEE};
  for (std::uint8_t i = 0; i < 32; ++i) witness.ciphertext_digest.bytes[i] = i;
  for (std::uint32_t level = 0; level < ANCHOR_DEPTH; ++level) {
    witness.anchor_path.push_back({digest_from(100 + level), (HEIGHT >> level & 1) != 0});
  }
  return witness;
}

InputWitness input(std::uint32_t start, const AssetId& asset, std::uint64_t value) {
  InputWitness result;
  result.asset_id = asset;
  result.nullifier_key = Secret(digest_from(start));
  result.rho = digest_from(start + 1);
  result.rseed = digest_from(start + 2);
  result.value = value;
  for (std::uint32_t level = 0; level < TREE_DEPTH; ++level) {
    result.path.push_back({digest_from(50 + level), level % 2 != 0});
  }
  return result;
}

FeeBlind blind() {
  FeeBlind result;
  for (std::uint32_t i = 0; i < result.size(); ++i) result[i] = Field(40 + i);
  return result;
}

}  // namespace

Digest digest_from(std::uint32_t start) {
  Digest digest;
  for (std::uint32_t i = 0; i < Digest::ELEMENTS; ++i) digest.elements[i] = Field(1000 * start + i);
  return digest;
}

AssetId issued_asset() {
  AssetId asset;
  for (std::uint8_t i = 0; i < 32; ++i) asset.bytes[i] = static_cast<std::uint8_t>(i + 1);
  return asset;
}

TransactionWitness payment_witness() {
  constexpr std::uint64_t asset_atoms = std::uint64_t{1} << 40;
  constexpr std::uint64_t native_atoms = std::uint64_t{1} << 33;
  SlotWitness slot;
  slot.fee = 4 * BASE_FEE;
  slot.fee_blind = blind();
  slot.fee_is_priority = true;
  slot.outputs = {{
      {issued_asset(), digest_from(31), asset_atoms - 70'000, 0, digest_from(41)},
      {issued_asset(), digest_from(32), 70'005, 0, digest_from(42)},
      {DUV_ASSET_ID, digest_from(33), native_atoms + 3 - slot.fee, 0, digest_from(43)},
  }};

  slot.inputs = {input(11, issued_asset(), asset_atoms + 5),
                 input(21, DUV_ASSET_ID, native_atoms + 3)};
  slot.inputs[0].unlock_height = 1000;
  plant_inputs(slot);
  return in_recent_roots(std::move(slot));
}

TransactionWitness padding_witness() {
  SlotWitness slot;
  slot.anchor = digest_from(10);
  slot.fee_blind = blind();
  slot.inputs = {input(11, DUV_ASSET_ID, 0), input(21, DUV_ASSET_ID, 0)};
  for (InputWitness& each : slot.inputs) each.dummy = true;
  for (std::uint32_t j = 0; j < 3; ++j) {
    slot.outputs[j] = {DUV_ASSET_ID, digest_from(31 + j), 0, 0, digest_from(41 + j)};
  }
  return in_recent_roots(std::move(slot));
}

void plant_inputs(SlotWitness& slot) {
  auto& [left, right] = slot.inputs;
  left.path[0] = {Hasher::note_commitment(right.note()), false};
  right.path[0] = {Hasher::note_commitment(left.note()), true};
  slot.anchor = Hasher::merkle_root(right.path[0].sibling, left.path);
}

SettlementWitness settlement_witness(std::span<const std::uint64_t> fees, RewardMode mode) {
  SettlementWitness result;
  result.plan = {.block_height = HEIGHT, .mode = mode, .allocations = {}};
  result.network.bytes.fill(0xff);
  result.transaction_list_digest.bytes[0] = 0x34;
  result.transaction_list_digest.bytes[1] = 0x12;
  std::uint64_t sum = 0;
  for (const std::uint64_t fee : fees) {
    SettlementSlot slot;
    slot.opening.fee = fee;
    slot.opening.blind[0] = Field(result.slots.size());
    slot.commitment = Hasher::fee_commitment(fee, slot.opening.blind);
    result.slots.push_back(slot);
    sum += fee;
  }
  for (std::uint32_t i = 0; i < note_count(mode); ++i) {
    const std::uint64_t amount = 1000 * (i + 1);
    result.plan.allocations.push_back({amount, HEIGHT + 52'560 * i});
    result.rewards.push_back(
        {DUV_ASSET_ID, digest_from(1), digest_from(2), amount + (i == 0 ? sum : 0)});
  }
  return result;
}

}  // namespace korvane::proofs
