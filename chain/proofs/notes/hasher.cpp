#include "chain/proofs/notes/hasher.hpp"

#include <algorithm>

#include "foundation/values/bytes/secret.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::proofs {
namespace {

Block two_numbers(std::uint64_t first, std::uint64_t second) {
  Block block{};
  std::ranges::copy(limbs(first), block.begin());
  std::ranges::copy(limbs(second), block.begin() + LIMBS);
  return block;
}

}  // namespace

Sponge::Sponge(std::uint32_t tag, std::size_t block_count, const Block& first)
    : state_(Hasher::first_input(tag, block_count, first)) {
  stark::permute(state_);
}

Sponge::~Sponge() { wipe_value(state_); }

Sponge& Sponge::absorb(const Block& block) {
  std::ranges::copy(block, state_.begin());
  stark::permute(state_);
  return *this;
}

Digest Sponge::digest() const {
  Digest digest;
  std::copy_n(state_.begin(), Digest::ELEMENTS, digest.elements.begin());
  return digest;
}

stark::HashState Hasher::first_input(std::uint32_t tag, std::size_t block_count,
                                     const Block& first) {
  stark::HashState state{};
  std::ranges::copy(first, state.begin());
  state[stark::HASH_RATE] = Field(tag);
  state[stark::HASH_RATE + 1] = Field(block_count);
  return state;
}

Digest Hasher::sponge(std::uint32_t tag, std::span<const Block> blocks) {
  if (blocks.empty()) return {};
  Sponge sponge(tag, blocks.size(), blocks[0]);
  for (const Block& block : blocks.subspan(1)) sponge.absorb(block);
  return sponge.digest();
}

Hasher::SpongeTrace Hasher::sponge_trace(std::uint32_t tag, std::span<const Block> blocks) {
  SpongeTrace trace;
  if (blocks.empty()) return trace;
  trace.inputs.reserve(blocks.size());
  stark::HashState state = first_input(tag, blocks.size(), blocks[0]);
  for (const Block& block : blocks) {
    std::ranges::copy(block, state.begin());
    trace.inputs.push_back(state);
    stark::permute(state);
  }
  std::copy_n(state.begin(), Digest::ELEMENTS, trace.digest.elements.begin());
  return trace;
}

Digest Hasher::owner(const Digest& nullifier_key) {
  return Sponge(TAG_OWNER, 1, nullifier_key.elements).digest();
}

Digest Hasher::note_commitment(const Note& note) { return sponge(TAG_NOTE, note.blocks()); }

Digest Hasher::nullifier(const Digest& nullifier_key, const Digest& rho) {
  return Sponge(TAG_NULLIFIER, 2, nullifier_key.elements).absorb(rho.elements).digest();
}

Digest Hasher::output_rho(const Digest& nf0, const Digest& nf1, std::size_t output) {
  KORVANE_REQUIRE(output < 3, "a transaction has three outputs");
  return Sponge(TAG_RHO + static_cast<std::uint32_t>(output), 2, nf0.elements)
      .absorb(nf1.elements)
      .digest();
}

Block Hasher::fee_block(std::uint64_t fee, const FeeBlind& blind) {
  Block block;
  std::ranges::copy(limbs(fee), block.begin());
  std::ranges::copy(blind, block.begin() + LIMBS);
  return block;
}

Digest Hasher::fee_commitment(std::uint64_t fee, const FeeBlind& blind) {
  return Sponge(TAG_FEE, 1, fee_block(fee, blind)).digest();
}

Digest Hasher::anchor_entry(const Digest& root, std::uint64_t height, std::uint64_t base_fee) {
  return Sponge(TAG_ANCHOR, 2, root.elements).absorb(two_numbers(height, base_fee)).digest();
}

Block Hasher::reward_rho_block(std::uint64_t height, std::size_t index) {
  KORVANE_REQUIRE(index < MOST_REWARD_NOTES, "assertion failed: index < 5");
  return two_numbers(height, index);
}

Digest Hasher::reward_rho(std::uint64_t height, std::size_t index) {
  return Sponge(TAG_REWARD_RHO, 1, reward_rho_block(height, index)).digest();
}

Digest Hasher::merkle_root(const Digest& leaf, std::span<const PathStep> path) {
  Digest node = leaf;
  for (const PathStep& step : path) {
    node =
        step.is_right ? stark::compress(step.sibling, node) : stark::compress(node, step.sibling);
  }
  return node;
}

}  // namespace korvane::proofs
