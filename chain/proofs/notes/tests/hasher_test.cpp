#include "chain/proofs/notes/hasher.hpp"

#include <gtest/gtest.h>

#include "chain/proofs/testing/witnesses.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::proofs {
namespace {

Note note_to_hash() {
  Note note;
  note.asset_id = issued_asset();
  note.owner = Hasher::owner(digest_from(1));
  note.value = 0x1122334455667788;
  note.unlock_height = 0x99aabbccddeeff00;
  note.rho = digest_from(2);
  note.rseed = digest_from(3);
  return note;
}

}  // namespace

TEST(Hasher, GivesTheValuesOnWhichTheNetworkAgrees) {
  const Digest commitment = Hasher::note_commitment(note_to_hash());
  const Digest nullifier = Hasher::nullifier(digest_from(1), digest_from(2));
  FeeBlind blind;
  for (std::uint32_t i = 0; i < blind.size(); ++i) blind[i] = Field(40 + i);
  const PathStep path[] = {{digest_from(4), false}, {digest_from(5), true}};

  const struct {
    Digest digest;
    std::string hex;
  } cases[] = {
      {Hasher::owner(digest_from(1)),
       "7ee15034fe1c2d730e92ae1afa08263d7384631a034fc633eb78a5255190c8673c6f024413b82f0ad376a0189bc"
       "19f27"},
      {commitment,
       "c5edc445972fcb6500155a287179317378dfd63af264444589fbce5bc1f3415f9c0b9f103937eb375b580813872"
       "2127c"},
      {nullifier,
       "b86dff71fa690067dc2b0907486da65d66052b02e0525f42d5567071f3a4cc546298b0612b175b0ea6912d75866"
       "c1d06"},
      {Hasher::output_rho(nullifier, commitment, 0),
       "6973ac28e0450702846843744e1d617eeeeae61aa91d716a2f2fe7400e9f9356844629673d15925064ce9256785"
       "30c08"},
      {Hasher::output_rho(nullifier, commitment, 1),
       "664def5a3bc62c492ae10b505a02a9557047eb19e304767e8836b056c43982584f67fb777473a874215824628b7"
       "caa64"},
      {Hasher::output_rho(nullifier, commitment, 2),
       "20322505ff59560a5afb3b76b1f7873bedef52312f9ab35d8a78720023d9262dfc87e704e910c02912865430cbc"
       "9155d"},
      {Hasher::fee_commitment(339452, blind),
       "4d5c4e7181c8b9324b71134ba8ee4a4d84be0e324502d171f3a12d495864f054b5f76e1b39e9ae08e444d87b3c3"
       "f7574"},
      {Hasher::anchor_entry(commitment, 70000, 339452),
       "21e7fc54a2e51c4ec10e1523b00d8236a25f1717a59d86089b7912289ab4b6242b4d5a3c70065905c7550f7cf53"
       "30222"},
      {Hasher::reward_rho(70000, 0),
       "38433d27f81018275d92b8115a8770620b22b766f0d8125d2b74b92c6c8e50254a528b5f7af2e85cdb0d6e1dac3"
       "9841c"},
      {Hasher::reward_rho(70000, 4),
       "72dbbb5fa9568b0726069035df010409af0afd7e65a22178a2dd423b9b125914edcaaa15df43f16e792b910d7de"
       "4ff44"},
      {Hasher::merkle_root(commitment, path),
       "50beb329468abb70b52c6f6f2be8c137fd056a10b8664b2e213e96356b214818a8b0342345c3a23414c2f140534"
       "6eb43"},
  };
  for (const auto& [digest, hex] : cases) EXPECT_EQ(to_hex(digest.to_bytes()), hex);
  EXPECT_EQ(Hasher::merkle_root(commitment, {}), commitment);
  EXPECT_THROW(Hasher::reward_rho(70000, 5), Fault);
}

// The rows of a proof are made from these states, so they must lead to the same digest.
TEST(Hasher, TracesEachPermutationOfANoteCommitment) {
  const Note note = note_to_hash();
  const auto blocks = note.blocks();
  const auto trace = Hasher::sponge_trace(TAG_NOTE, blocks);
  ASSERT_EQ(trace.inputs.size(), 5u);
  EXPECT_EQ(trace.inputs[0], Hasher::first_input(TAG_NOTE, 5, note.owner.elements));
  for (std::size_t i = 0; i < 5; ++i) {
    stark::HashState output = trace.inputs[i];
    EXPECT_TRUE(std::equal(blocks[i].begin(), blocks[i].end(), output.begin()));
    stark::permute(output);
    const auto& expected = i == 4 ? output : trace.inputs[i + 1];
    EXPECT_TRUE(std::equal(output.begin() + 12, output.end(), expected.begin() + 12));
  }
  EXPECT_EQ(trace.digest, Hasher::note_commitment(note));
}

}  // namespace korvane::proofs
