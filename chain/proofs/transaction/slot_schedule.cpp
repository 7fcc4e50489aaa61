#include "chain/proofs/transaction/slot_schedule.hpp"

#include <algorithm>

#include "chain/proofs/transaction/slot_columns.hpp"

namespace korvane::proofs {
namespace {

using namespace slot;

Src reg(std::size_t column) { return {Src::Place::reg, column}; }
Src stmt(std::size_t element) { return {Src::Place::stmt, element}; }

std::size_t index_in(std::vector<Src>& list, const Src& source) {
  const auto found = std::ranges::find(list, source);
  const auto index = static_cast<std::size_t>(found - list.begin());
  if (found == list.end()) list.push_back(source);
  return index;
}

}  // namespace

SlotSchedule::SlotSchedule() {
  for (std::size_t i = 0; i < INPUTS; ++i) {
    const std::size_t in = input(i);
    add_sponge(TAG_OWNER, {reg(in + IN_NULLIFIER_KEY)}, reg(in + IN_OWNER));
    add_sponge(TAG_NOTE,
               {reg(in + IN_OWNER), reg(in + IN_NUMBERS), reg(in + IN_ASSET), reg(in + IN_RHO),
                reg(in + IN_RSEED)},
               {});
    for (std::size_t level = 0; level < TREE_DEPTH; ++level) {
      rows.push_back({.kind = RowSpec::Kind::merkle, .input = i, .level = level});
    }
    add_sponge(TAG_NF, {reg(in + IN_NULLIFIER_KEY), reg(in + IN_RHO)}, reg(public_nullifier(i)));
  }
  for (std::size_t j = 0; j < OUTPUTS; ++j) {
    const std::size_t made = output(j);
    add_sponge(TAG_RHO + static_cast<std::uint32_t>(j),
               {reg(public_nullifier(0)), reg(public_nullifier(1))}, reg(made + OUT_RHO));
    add_sponge(TAG_NOTE,
               {reg(made + OUT_OWNER), reg(made + OUT_NUMBERS), reg(made + OUT_ASSET),
                reg(made + OUT_RHO), reg(made + OUT_RSEED)},
               reg(public_commitment(j)));
  }
  add_sponge(TAG_FEE, {reg(FEE_AND_BLIND)}, stmt(STATEMENT_FEE));
  add_sponge(TAG_ANCHOR, {reg(PUBLIC_ANCHOR), reg(ANCHOR_HEIGHT)}, stmt(STATEMENT_ENTRY));

  add_sponge(TAG_SET,
             {reg(public_nullifier(0)), reg(public_nullifier(1)), reg(public_commitment(0)),
              reg(public_commitment(1)), reg(public_commitment(2)), reg(CIPHERTEXT_DIGEST),
              reg(CIPHERTEXT_DIGEST + ELEMENTS)},
             stmt(0));
  for (std::size_t element = ELEMENTS; element < SET_LEN; element += ELEMENTS) {
    rows.push_back({.kind = RowSpec::Kind::cont,
                    .absorb = index_in(absorb, Src{}),
                    .out = index_in(outs, stmt(element))});
  }

  const auto check = [&](std::size_t column, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) range.push_back(column + i);
  };
  for (std::size_t note = 0; note < NOTES; ++note) check(note_value(note), LIMBS);
  check(FEE_AND_BLIND, LIMBS);
  for (std::size_t note = 0; note < NOTES; ++note) check(note_unlock(note), LIMBS);
  for (std::size_t j = 0; j < OUTPUTS; ++j) check(output(j) + OUT_EXCESS, LIMBS);
  check(ANCHOR_HEIGHT, 2 * LIMBS);
  check(CIPHERTEXT_DIGEST, ASSET_LIMBS);
  for (std::size_t i = 0; i < INPUTS; ++i) check(unlocked_since(i), LIMBS);
  for (std::size_t note = 0; note < NOTES; ++note) check(note_asset(note), ASSET_LIMBS);
}

void SlotSchedule::add_sponge(std::uint32_t tag, std::initializer_list<Src> blocks,
                              std::optional<Src> out) {
  for (const Src& block : blocks) {
    const std::size_t index = index_in(absorb, block);
    if (&block == blocks.begin()) {
      rows.push_back(
          {.kind = RowSpec::Kind::first, .tag = tag, .len = blocks.size(), .absorb = index});
    } else {
      rows.push_back({.kind = RowSpec::Kind::cont, .absorb = index});
    }
  }
  if (out) rows.back().out = index_in(outs, *out);
}

}  // namespace korvane::proofs
