#include "chain/ledger/governance/action.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "chain/ledger/testing/governors.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::ledger {
namespace {

const Id NETWORK{{1, 2, 3}};

crypto::MlDsaPublicKey key(std::uint8_t mark) {
  crypto::MlDsaPublicKey result;
  result.bytes.fill(mark);
  return result;
}

const GovernanceAddress ADDRESS = encode_address(unread_address(1));

}  // namespace

TEST(Action, HasTheKnownIdentities) {
  const Action action = known_fee_proposal();
  const SignedAction plain{action, {}};
  EXPECT_EQ(to_hex(plain.id().value()), KNOWN_FEE_PROPOSAL);
  const Bytes message = plain.signing_bytes(SignerRole::owner0).value();
  EXPECT_EQ(message.size(), 102u);
  EXPECT_EQ(to_hex(crypto::blake3(message)),
            "182dc465001f1c999fbef0733de480af4d7e4823dea8f65f1b31932d576d7cbb");
  EXPECT_EQ(to_hex(WindowedSignedAction{action, {}, {1000, 1287}}.id().value()),
            "91b3a34621d742aa6342a10d7bdbc687a027966fa60e9f2357b980960538ac30");
  const SignedAction signed_action = Governors().sign(action);
  EXPECT_EQ(to_hex(crypto::blake3(signed_action.authorizations[0].signature)),
            "bea38361f21b29c1d126ca0176fc5de3819a080561e63ae4b4198df7c7e7c191");
}

TEST(Action, ReadsBackEveryKind) {
  const struct {
    Action::Kind kind;
    std::size_t bytes;
  } cases[] = {
      {DestinationProposal{{}, ADDRESS}, 1283},
      {DestinationProposal{{31}, ADDRESS}, 1283},
      {DestinationCancellation{5}, 57},
      {OwnerRotation{{key(1), key(2)}}, 3953},
      {RosterReplacement{{{2, key(1)}}}, 50 + 1953},
      {RosterReplacement{{{0, key(1)}, {1, key(1)}, {2, key(1)}}}, 50 + 3 * 1953},
      {JointCancellation{5}, 57},
      {IssuanceFeeProposal{100000000}, 57},
      {IssuanceFeeProposal{1000000000000}, 57},
      {IssuanceFeeCancellation{5}, 57},
  };
  for (const auto& [kind, length] : cases) {
    const SignedAction action{{NETWORK, 7, kind},
                              {{SignerRole::owner0, {}}, {SignerRole::roster_slot2, {}}}};
    const Bytes bytes = action.action.unsigned_bytes().value();
    EXPECT_EQ(bytes.size(), length);
    EXPECT_EQ(bytes[48], kind.index());
    EXPECT_EQ(Action::decode_unsigned(bytes), action.action);
    EXPECT_EQ(SignedAction::decode(action.encode().value()), action);

    Bytes longer = bytes;
    longer.push_back(0);
    EXPECT_EQ(refusal(Action::decode_unsigned(longer)), "noncanonical governance action encoding");
    for (const std::size_t shorter : {length - 1, std::size_t{48}, std::size_t{7}}) {
      EXPECT_EQ(refusal(Action::decode_unsigned(ByteView(bytes).first(shorter))),
                "truncated governance encoding");
    }
  }
}

TEST(Action, RefusesWhatNoStateCouldAccept) {
  const auto action = [](Action::Kind kind) {
    return Action{NETWORK, 7, std::move(kind)}.unsigned_bytes().value();
  };
  const Bytes fee = action(IssuanceFeeProposal{100000000});
  const Bytes destination = action(DestinationProposal{{0}, ADDRESS});
  const Bytes roster = action(RosterReplacement{{{0, key(1)}, {1, key(2)}}});
  const struct {
    std::string error;
    Bytes bytes;
    std::function<void(Bytes&)> apply;
  } cases[] = {
      {"governance unsigned action byte bound exceeded", fee, [](Bytes& b) { b.resize(8193); }},
      {"governance action version mismatch", fee, [](Bytes& b) { b[7] = '2'; }},
      {"governance action context invalid", fee, [](Bytes& b) { b[8] = b[9] = b[10] = 0; }},
      {"governance action context invalid", fee, [](Bytes& b) { b[40] = 0; }},
      {"unknown governance action type", fee, [](Bytes& b) { b[48] = 7; }},
      {"issuance fee is outside genesis bounds", fee, [](Bytes& b) { b[50] -= 1; }},
      {"noncanonical governance destination target", destination, [](Bytes& b) { b[49] = 2; }},
      {"noncanonical governance destination target", destination, [](Bytes& b) { b[50] = 32; }},
      {"noncanonical governance destination target", destination,
       [](Bytes& b) { b[49] = 0, b[50] = 1; }},
      {"governance address owner is noncanonical", destination,
       [](Bytes& b) { std::fill_n(b.begin() + 51, 4, std::uint8_t{0xff}); }},
      {"governance address ML-KEM key invalid", destination,
       [](Bytes& b) { std::fill_n(b.begin() + 99, 3, std::uint8_t{0xff}); }},
      {"governance replacement count invalid", roster, [](Bytes& b) { b[49] = 0; }},
      {"governance replacement count invalid", roster, [](Bytes& b) { b[49] = 4; }},
      {"noncanonical governance replacement slots", roster, [](Bytes& b) { b[50] = 1; }},
      {"noncanonical governance replacement slots", roster, [](Bytes& b) { b[50 + 1953] = 3; }},
      {"zero replacement signer key", action(RosterReplacement{{{0, {}}}}), [](Bytes&) {}},
      {"governance owner keys must be nonzero and distinct",
       action(OwnerRotation{{key(1), key(1)}}), [](Bytes&) {}},
      {"zero cancellation sequence", action(JointCancellation{0}), [](Bytes&) {}},
  };
  for (const auto& [error, good, apply] : cases) {
    Bytes bytes = good;
    apply(bytes);
    EXPECT_EQ(refusal(Action::decode_unsigned(bytes)), error);
  }
}

TEST(SignedAction, HasOneOrTwoSignaturesInOrder) {
  const SignedAction action{{NETWORK, 7, JointCancellation{1}},
                            {{SignerRole::owner0, {}}, {SignerRole::owner1, {}}}};
  const Bytes good = action.encode().value();
  constexpr std::size_t COUNT = 4 + 57, FIRST = COUNT + 1, SECOND = FIRST + 3310;
  ASSERT_EQ(good.size(), SECOND + 3310);
  const struct {
    std::string error;
    std::function<void(Bytes&)> apply;
  } cases[] = {
      {"governance signed action byte bound exceeded", [](Bytes& b) { b.resize(16385); }},
      {"governance unsigned action byte bound exceeded",
       [](Bytes& b) {
         b.resize(16384);
         store_le<std::uint32_t>(b.data(), 8193);
       }},
      {"truncated governance encoding", [](Bytes& b) { b.resize(3); }},
      {"truncated governance encoding", [](Bytes& b) { b.resize(COUNT); }},
      {"truncated governance encoding", [](Bytes& b) { b.pop_back(); }},
      {"governance signature count invalid", [](Bytes& b) { b[COUNT] = 3; }},
      {"governance signature count invalid", [](Bytes& b) { b[COUNT] = 0; }},
      {"unknown governance signer role", [](Bytes& b) { b[SECOND] = 5; }},
      {"governance signature roles must be ordered and distinct", [](Bytes& b) { b[SECOND] = 0; }},
      {"noncanonical signed governance action", [](Bytes& b) { b.push_back(0); }},
      {"noncanonical signed governance action", [](Bytes& b) { b[COUNT] = 1; }},
      {"governance action context invalid", [](Bytes& b) { b[44] = 0; }},
  };
  for (const auto& [error, apply] : cases) {
    Bytes bytes = good;
    apply(bytes);
    EXPECT_EQ(refusal(SignedAction::decode(bytes)), error);
  }
}

}  // namespace korvane::ledger
