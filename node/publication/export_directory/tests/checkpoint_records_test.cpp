#include "node/publication/export_directory/checkpoint_records.hpp"

#include <gtest/gtest.h>

#include "chain/ledger/testing/checkpoint_chain.hpp"
#include "foundation/system/testing/temporary_directory.hpp"
#include "foundation/values/json/json.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::publication {
namespace {

TEST(CheckpointRecords, CandidatesHaveOneForm) {
  const ledger::CheckpointChain chain(30);
  const ledger::CheckpointProposal proposal{chain.statement(5, 30), chain.witness(30)};
  const Id& network = proposal.statement.chain_id;
  PreparationBounds bounds;
  bounds.state.snapshot_bytes = 10;
  const Bytes snapshot{1, 2, 3};
  Bytes record = must(encode_candidate_head(proposal, snapshot.size(), bounds));
  append(record, snapshot);
  const system::TemporaryDirectory folder;
  const auto decode = [&](ByteView bytes) {
    const system::PrivateDirectory directory = folder.open();
    EXPECT_TRUE(system::replace_file(directory, "candidate", bytes));
    return decode_candidate_parts(std::make_shared<const system::PrivateFile>(
                                      system::PrivateFile::open(directory, "candidate").value()),
                                  network, bounds);
  };
  const CandidateParts parts = must(decode(record));
  EXPECT_EQ(parts.proposal, proposal);
  EXPECT_TRUE(must(holds_exactly(parts.snapshot, snapshot)));

  const std::string encoding = "checkpoint candidate encoding invalid";
  const std::string length = "checkpoint candidate length differs";
  const struct {
    std::function<void(Bytes&)> change;
    std::string text;
  } cases[] = {
      {[](Bytes& bytes) { bytes.resize(179); }, encoding},
      {[](Bytes& bytes) { bytes[4] = 2; }, encoding},
      {[](Bytes& bytes) { bytes[12] ^= 1; }, "checkpoint candidate statement malformed"},
      {[](Bytes& bytes) { bytes.push_back(0); }, length},
      {[](Bytes& bytes) { bytes[164] ^= 1; }, length},
      {[](Bytes& bytes) { std::fill_n(bytes.begin() + 164, 8, 0xff); },
       "checkpoint candidate length overflow"},
      {[](Bytes& bytes) { bytes[180] ^= 1; }, "checkpoint candidate witness malformed"},
  };
  for (const auto& [change, text] : cases) {
    Bytes spoiled = record;
    change(spoiled);
    EXPECT_EQ(refusal(decode(spoiled)), text);
  }
  EXPECT_EQ(refusal(encode_candidate_head(proposal, 11, bounds)),
            "checkpoint candidate snapshot exceeds bounds");
  bounds.witness_bytes = 10;
  EXPECT_EQ(refusal(encode_candidate_head(proposal, 3, bounds)),
            "checkpoint witness exceeds bounds");
  bounds.witness_bytes = ~std::uint64_t{471};  // 2^64 - 472
  EXPECT_EQ(refusal(decode(record)), "checkpoint witness bound overflow");

  const ledger::Vote vote = chain.governors().vote(proposal.statement, 1);
  const Bytes saved = must(VoteRecord::encode(proposal.statement, vote));
  EXPECT_EQ(must(VoteRecord::decode(proposal.statement, 1, saved)), vote);
  const std::string other =
      "checkpoint journal refuses another statement for this anchor and signer epoch";
  EXPECT_EQ(refusal(VoteRecord::decode(proposal.statement, 2, saved)), other);
  EXPECT_EQ(refusal(VoteRecord::decode(chain.statement(6, 30), 1, saved)), other);
}

TEST(CheckpointRecords, CursorsNameFilesByTheirHash) {
  const std::string digits(64, 'a'), suffix = ".certificate-zer2.bin";
  const auto named = [&](const JsonValue& value) {
    return artifact_name(JsonObject{{"file", value}}, "file", suffix);
  };
  EXPECT_EQ(must(named(digits + suffix)), digits + suffix);
  EXPECT_EQ(refusal(named(7U)), "checkpoint artifact filename missing");
  EXPECT_EQ(refusal(named(digits)), "checkpoint artifact filename suffix differs");
  EXPECT_EQ(refusal(named("A" + digits.substr(1) + suffix)), "invalid canonical public digest");
  EXPECT_EQ(refusal(named("../" + digits + suffix)), "invalid canonical public digest");
}

}  // namespace
}  // namespace korvane::publication
