#include "chain/proofs/notes/slot_witness.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/proofs/notes/recent_roots.hpp"
#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::proofs {
namespace {

constexpr std::uint64_t SNAPSHOT_HEIGHT = 1000;  // at which the payment's first input unlocks

std::string checked(const TransactionWitness& witness,
                    std::uint64_t snapshot_height = SNAPSHOT_HEIGHT) {
  const auto provable = witness.check_with_height(witness.anchors_root(), snapshot_height);
  return provable ? "" : provable.error().text;
}

}  // namespace

TEST(SlotWitness, GivesTheStatementOnWhichTheNetworkAgrees) {
  const TransactionWitness witness = payment_witness();
  const auto provable = witness.check_with_height(witness.anchors_root(), SNAPSHOT_HEIGHT);
  ASSERT_TRUE(provable) << provable.error().text;

  const PublicInputs inputs = witness.slot.public_inputs();
  const TransactionStatement statement =
      statement_for(inputs.nullifiers, inputs.output_commitments, witness.ciphertext_digest,
                    inputs.fee_commitment, provable->anchors_root, 0x0003'0000'0001);
  EXPECT_TRUE(
      std::equal(provable->content_hash.begin(), provable->content_hash.end(), statement.begin()));
  std::vector<std::uint32_t> numbers;
  std::string digests;
  for (std::size_t i = 0; i < statement.size(); ++i) {
    if (i == 84 || i >= 97) {
      numbers.push_back(statement[i].value());
    } else {
      std::uint8_t word[4];
      store_le(word, statement[i].value());
      digests += to_hex(word);
    }
  }
  EXPECT_EQ(digests,
            "3d7764424de15a45f013572009275c4630672054af3e2453542a752460bd5222a024081e9b98d838d76f81"
            "5fa9800748"
            "839fdf29d2b113204d65f2126bd0a90ef7fad715699fb71edd173048043e08376c089c2916746d53816617"
            "60f8a96739"
            "592f587d590c44147cf92a0602f6741b2a24e36d045c8147f615b309225dc4161ae81146a346f803c0f392"
            "58d792f60f"
            "4d3e1b61a713ea3791e605323aeb8a74f73941406c6e6d6b6b29d13a9f6de5657150150c09e90873099eae"
            "3fa4f9e32c"
            "6aea702f5cca8c69a461da4bc533140837b2a34a1eade0215d8c0c0e50291358a7fe8a5a86c43c770caa0d"
            "582bcfc260"
            "e6bfcd683abd0e4b461f3e7859a2c47687ad1f33fd7ba1136e4c832003a8b81b7ffdec27f030ac3a4b162c"
            "1be6dcee4f"
            "edfc1302e60f676b7c83262e7a73864745ff931be7627f6ce987a52fd883213392877269659f297bcad7e5"
            "0b0c7b485e"
            "d0969927261b52265ecf50540d876d2f6ef08a2fbf52f41aa32c9016022b7c405e018e610cd83d48355738"
            "698c72f621");
  EXPECT_EQ(numbers, (std::vector<std::uint32_t>{1, 1, 0, 3, 0}));
}

TEST(SlotWitness, RefusesWhatCouldNotBeProved) {
  const struct {
    std::function<void(TransactionWitness&)> spoil;
    std::string text;
  } payments[] = {
      {[](auto&) {}, ""},
      {[](auto& w) { w.anchor_path.pop_back(); }, "anchor path length"},
      {[](auto& w) { w.slot.outputs[2].unlock_height = 1; }, "ordinary output must be unlocked"},
      {[](auto& w) { w.slot.inputs[0].unlock_height = 1001; }, "unlock height"},
      {[](auto& w) { w.slot.inputs[1].path.pop_back(); }, "path length"},
      {[](auto& w) { w.slot.inputs[1].dummy = true; }, "dummy input with value"},
      {[](auto& w) { w.slot.inputs[1].value += 1; }, "merkle root"},
      {[](auto& w) { *w.slot.inputs[1].nullifier_key = digest_from(9); }, "merkle root"},
      {[](auto& w) { w.slot.inputs[1].path[39].is_right ^= true; }, "merkle root"},
      {[](auto& w) { w.slot.fee_is_priority = false; }, "fee tier"},
      {[](auto& w) { w.base_fee += std::uint64_t{1} << 62; }, "fee tier"},  // times 4, it overflows
      {[](auto& w) { w.slot.outputs[1].value += 1; }, "per-asset value conservation"},
      // An atom of the asset becomes one of the currency.
      {[](auto& w) { w.slot.outputs[1].value -= 1, w.slot.outputs[2].value += 1; },
       "per-asset value conservation"},
      // Sums that agree only modulo 2^64.
      {[](auto& w) { w.slot.outputs[0].value = w.slot.outputs[1].value = std::uint64_t{1} << 63; },
       "per-asset value conservation"},
      {[](auto& w) { w.slot.outputs[2].value = 9'999; }, "below minimum deposit"},
      {[](auto& w) { w.slot.outputs[2].value = 10'000; }, "per-asset value conservation"},
  };
  for (const auto& [spoil, text] : payments) {
    TransactionWitness witness = payment_witness();
    spoil(witness);
    EXPECT_EQ(checked(witness), text);
  }
  EXPECT_EQ(checked(payment_witness(), SNAPSHOT_HEIGHT - 1), "unlock height");

  const struct {
    std::function<void(TransactionWitness&)> spoil;
    std::string text;
  } paddings[] = {
      {[](auto&) {}, ""},
      {[](auto& w) { w.slot.fee = 1; }, "fee tier"},
      {[](auto& w) { w.slot.outputs[0].unlock_height = 5; }, "ordinary output must be unlocked"},
      {[](auto& w) {
         w.slot.inputs[1].nullifier_key = w.slot.inputs[0].nullifier_key.clone(),
         w.slot.inputs[1].rho = w.slot.inputs[0].rho;
       },
       "duplicate nullifier"},
  };
  for (const auto& [spoil, text] : paddings) {
    TransactionWitness witness = padding_witness();
    spoil(witness);
    EXPECT_EQ(checked(witness), text);
  }

  const TransactionWitness witness = payment_witness();
  const auto provable = witness.check_with_height(digest_from(1), SNAPSHOT_HEIGHT);
  ASSERT_FALSE(provable);
  EXPECT_EQ(provable.error().text, "anchor not in accumulator");
}

TEST(RecentRoots, HoldsTheLast4096Blocks) {
  const Digest anchor = payment_witness().slot.anchor;
  RecentRoots ring;
  ring.insert(0, digest_from(1), 339'452);
  ring.insert(70'000 - 4096, digest_from(2), 1);
  ring.insert(70'000, anchor, 339'452);
  const AnchorTree tree = ring.tree();
  EXPECT_EQ(to_hex(tree.root().to_bytes()),
            "def74807c8674a004c5bb403cb7cd72f7ef486474a89ef3b58eb8d5a6612c96bb12c96587cad711d64011d"
            "3b6eedb255");

  const Digest entry = Hasher::anchor_entry(anchor, 70'000, 339'452);
  EXPECT_EQ(Hasher::merkle_root(entry, tree.path(70'000)), tree.root());
  EXPECT_NE(Hasher::merkle_root(entry, tree.path(70'001)), tree.root());
}

}  // namespace korvane::proofs
