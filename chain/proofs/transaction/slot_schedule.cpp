#include "chain/proofs/transaction/slot_schedule.hpp"

#include <algorithm>

#include "chain/proofs/transaction/slot_columns.hpp"

namespace korvane::proofs {
namespace {

using namespace slot;

ElementSource column(std::size_t first) { return {ElementSource::Place::registers, first}; }
ElementSource statement(std::size_t first) { return {ElementSource::Place::statement, first}; }

std::size_t index_in(std::vector<ElementSource>& list, const ElementSource& source) {
  const auto found = std::ranges::find(list, source);
  const auto index = static_cast<std::size_t>(found - list.begin());
  if (found == list.end()) list.push_back(source);
  return index;
}

}  // namespace

SlotSchedule::SlotSchedule() {
  for (std::size_t i = 0; i < INPUTS; ++i) {
    const std::size_t in = input(i);
    add_sponge(TAG_OWNER, {column(in + IN_NULLIFIER_KEY)}, column(in + IN_OWNER));
    add_sponge(TAG_NOTE,
               {column(in + IN_OWNER), column(in + IN_NUMBERS), column(in + IN_ASSET),
                column(in + IN_RHO), column(in + IN_RSEED)},
               {});
    for (std::size_t level = 0; level < TREE_DEPTH; ++level) {
      rows.push_back({.kind = RowSpec::Kind::merkle, .input = i, .level = level});
    }
    add_sponge(TAG_NULLIFIER, {column(in + IN_NULLIFIER_KEY), column(in + IN_RHO)},
               column(public_nullifier(i)));
  }
  for (std::size_t j = 0; j < OUTPUTS; ++j) {
    const std::size_t made = output(j);
    add_sponge(TAG_RHO + static_cast<std::uint32_t>(j),
               {column(public_nullifier(0)), column(public_nullifier(1))}, column(made + OUT_RHO));
    add_sponge(TAG_NOTE,
               {column(made + OUT_OWNER), column(made + OUT_NUMBERS), column(made + OUT_ASSET),
                column(made + OUT_RHO), column(made + OUT_RSEED)},
               column(public_commitment(j)));
  }
  add_sponge(TAG_FEE, {column(FEE_AND_BLIND)}, statement(STATEMENT_FEE));
  add_sponge(TAG_ANCHOR, {column(PUBLIC_ANCHOR), column(ANCHOR_HEIGHT)},
             statement(STATEMENT_ENTRY));

  add_sponge(
      TAG_CONTENT,
      {column(public_nullifier(0)), column(public_nullifier(1)), column(public_commitment(0)),
       column(public_commitment(1)), column(public_commitment(2)), column(CIPHERTEXT_DIGEST),
       column(CIPHERTEXT_DIGEST + ELEMENTS)},
      statement(0));
  for (std::size_t element = ELEMENTS; element < CONTENT_HASH_LEN; element += ELEMENTS) {
    rows.push_back({.kind = RowSpec::Kind::later,
                    .block = index_in(blocks, ElementSource{}),
                    .digest = index_in(digests, statement(element))});
  }

  const auto check = [&](std::size_t first, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) checked.push_back(first + i);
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

void SlotSchedule::add_sponge(std::uint32_t tag, std::initializer_list<ElementSource> hashed,
                              std::optional<ElementSource> digest) {
  for (const ElementSource& block : hashed) {
    const std::size_t index = index_in(blocks, block);
    if (&block == hashed.begin()) {
      rows.push_back(
          {.kind = RowSpec::Kind::first, .tag = tag, .block_count = hashed.size(), .block = index});
    } else {
      rows.push_back({.kind = RowSpec::Kind::later, .block = index});
    }
  }
  if (digest) rows.back().digest = index_in(digests, *digest);
}

}  // namespace korvane::proofs
