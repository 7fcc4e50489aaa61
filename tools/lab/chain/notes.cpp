#include <array>
#include <map>
#include <optional>

#include "chain/proofs/notes/public_transaction.hpp"
#include "chain/proofs/settlement/settlement_statement.hpp"
#include "chain/proofs/settlement/settlement_witness.hpp"
#include "chain/proofs/testing/witnesses.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

using namespace proofs;

const ProofContext CONTEXT{{{1, 2, 3}}, FORMAT_VERSION, {{70'005, {{4, 5, 6}}}}};
const EncryptionContext ENCRYPTION{CONTEXT.network};

template <class T>
T must(EncryptionResult<T> result) {
  if (!result) give_up(std::string(text(result.error())));
  return *std::move(result);
}

Result<> expect_readable(std::string_view reader, const EncryptionResult<Note>& read,
                         const Note& note) {
  if (!read) return fail(fmt::format("{} cannot read the note: {}", reader, text(read.error())));
  if (*read != note) return fail(fmt::format("{} reads another note", reader));
  const std::string asset =
      note.asset_id == DUV_ASSET_ID ? "DUV" : "asset " + to_hex(note.asset_id).substr(0, 8) + "…";
  say("{} reads {} atoms of {}", reader, note.value, asset);
  return {};
}

Result<> expect_unreadable(std::string_view reader, const EncryptionResult<Note>& read) {
  if (read) return fail(fmt::format("{} can read the note", reader));
  say_refused(fmt::format("{}: {}", reader, text(read.error())));
  return {};
}

// Encrypts the outputs of a payment, and shows who can read them.
Result<> encrypt(const std::array<Note, 3>& notes, PublicTransaction& transaction) {
  const auto recipient = must(RecipientViewKey::generate(notes[0].owner));
  const auto stranger = must(RecipientViewKey::generate(notes[0].owner));
  const auto sent = must(encrypt_payment_with_opening(recipient.address(), notes[0], ENCRYPTION));
  const PaymentCiphertext& payment = transaction.payment = sent.ciphertext;
  const Digest& commitment = transaction.commitments[0];
  KORVANE_TRY(expect_readable(
      "recipient", recipient.decrypt_payment(commitment, payment, ENCRYPTION), notes[0]));
  KORVANE_TRY(
      expect_unreadable("stranger", stranger.decrypt_payment(commitment, payment, ENCRYPTION)));

  const auto sender = must(SenderChangeSecret::generate());
  const auto another = must(SenderChangeSecret::generate());
  for (std::uint8_t i = 1; i < 3; ++i) {
    const auto change = must(encrypt_change_at(sender, notes[i], ENCRYPTION, i));
    const auto read_with = [&](const SenderChangeSecret& secret) {
      return decrypt_change_at(secret, notes[i].owner, transaction.commitments[i], change,
                               ENCRYPTION, i);
    };
    KORVANE_TRY(expect_readable("sender", read_with(sender), notes[i]));
    KORVANE_TRY(expect_unreadable("another sender", read_with(another)));
    transaction.change[i - 1u] = change;
  }
  return {};
}

// Says how a verifier notices that a bit of the public transaction was changed. Empty if it does
// not.
std::string noticed(const PublicTransaction& transaction, std::size_t byte, unsigned bit) {
  const Digest fee_commitment, root;
  auto bytes = transaction.encode();
  bytes.bytes[byte] = static_cast<std::uint8_t>(bytes.bytes[byte] ^ 1u << bit);
  const auto changed = PublicTransaction::decode(bytes);
  if (!changed) return std::string(text(changed.error()));
  const bool same = changed->statement(CONTEXT, fee_commitment, root) ==
                    transaction.statement(CONTEXT, fee_commitment, root);
  return same ? "" : "a proof of the original says nothing about this statement";
}

Result<> settle() {
  constexpr std::size_t positions = 576;
  constexpr std::uint64_t fee = 339'452, reward = 2'164'009'381;
  SettlementWitness witness;
  witness.plan = {1, RewardMode::voyager, {{reward, 1}}};
  witness.network = CONTEXT.network;
  witness.rewards = {{DUV_ASSET_ID, digest_from(1), digest_from(2), reward + positions * fee}};
  for (std::uint32_t i = 0; i < positions; ++i) {
    const FeeOpening opening{.fee = fee, .blind = {Field(i)}};
    witness.slots.push_back({Hasher::fee_commitment(opening.fee, opening.blind), opening});
  }
  if (const auto checked = witness.check(); !checked) return fail(text(checked.error()));

  auto statement = witness.public_inputs();
  KORVANE_TRY(check_settlement_statement(positions, statement));
  say("settlement of {} fees: a valid statement of {} elements", positions, statement.size());

  witness.rewards[0].amount += 1;
  const auto greedy = witness.check();
  if (greedy) return fail("a miner can take an atom too much");
  say_refused("a reward with one atom too much: " + text(greedy.error()));

  std::copy_n(statement.begin(), Digest::ELEMENTS, statement.begin() + Digest::ELEMENTS);
  const auto twice = check_settlement_statement(positions, statement);
  if (twice) return fail("a fee can be counted twice");
  say_refused("a fee that counts twice: " + twice.error().text);
  return {};
}

Result<> notes(const Call& call) {
  const std::uint64_t flip = call.number("--flip", 0);
  if (flip >= PUBLIC_TRANSACTION_BYTES) give_up("a public transaction has the bytes 0 to 2026");

  const SlotWitness slot = payment_witness().slot;
  const PublicInputs inputs = slot.public_inputs();
  PublicTransaction transaction{.nullifiers = inputs.nullifiers,
                                .commitments = inputs.output_commitments};
  std::array<Note, 3> outputs;
  for (std::size_t j = 0; j < outputs.size(); ++j)
    outputs[j] = slot.output_note(inputs.nullifiers, j);
  KORVANE_TRY(encrypt(outputs, transaction));

  const auto bytes = transaction.encode();
  if (PublicTransaction::decode(bytes) != transaction) return fail("decodes to something else");
  say("public transaction: {} bytes, which decode and encode again", bytes.size());

  if (call.has("--flip")) {
    const std::string how = noticed(transaction, flip, 0);
    return how.empty() ? Result<>() : fail(how);
  }

  std::map<std::string, unsigned> changes;
  for (std::size_t byte = 0; byte < bytes.size(); ++byte) {
    for (unsigned bit = 0; bit < 8; ++bit) ++changes[noticed(transaction, byte, bit)];
  }
  if (changes.contains("")) return fail(fmt::format("{} changed bits go unnoticed", changes[""]));
  for (const auto& [how, count] : changes) {
    say_refused(fmt::format("{} of all single changed bits: {}", count, how));
  }
  return settle();
}

const Subcommand NOTES{
    "notes",
    "Makes a payment, shows who can read it, and settles the fees of a block",
    notes,
    {{"--flip", "BYTE", "flips a bit of this byte of the public transaction", SPOILS}}};

}  // namespace
}  // namespace korvane::lab
