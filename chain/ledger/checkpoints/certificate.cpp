#include "chain/ledger/checkpoints/certificate.hpp"

#include "chain/ledger/checkpoints/authorization_witness.hpp"
#include "chain/ledger/governance/governance_state.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {
namespace {

using Refusal = CheckpointCertificateError;

constexpr std::string_view CERTIFICATE_MAGIC = "PM2C";
constexpr std::uint16_t CERTIFICATE_VERSION = 1;

bool has_two_signers(const std::array<Vote, 2>& votes) {
  return votes[0].signer_slot < votes[1].signer_slot && votes[1].signer_slot < ActiveRoster::SLOTS;
}

}  // namespace

CertificateResult<FixedBytes<Statement::BYTES>> Statement::encode() const {
  if (chain_id == Id{}) return std::unexpected(Refusal::chain_mismatch);
  if (authorization_height < anchor_height) return std::unexpected(Refusal::height_order);
  ByteWriter writer(BYTES);
  writer.text(CERTIFICATE_MAGIC).u16(CERTIFICATE_VERSION).bytes(chain_id);
  writer.u64(anchor_height).bytes(anchor_block_id);
  writer.u64(authorization_height).bytes(authorization_block_id);
  writer.u64(roster_sequence).bytes(roster_digest);
  return fixed_bytes<BYTES>(writer.view().first<BYTES>());
}

CertificateResult<Statement> Statement::decode(ByteView bytes, const Id& expected_chain_id) {
  if (bytes.size() != BYTES ||
      text_of(bytes.first(CERTIFICATE_MAGIC.size())) != CERTIFICATE_MAGIC ||
      load_le<std::uint16_t>(bytes.data() + 4) != CERTIFICATE_VERSION) {
    return std::unexpected(Refusal::malformed);
  }
  Statement statement;
  statement.chain_id = fixed_bytes<32>(bytes.subspan<6, 32>());
  statement.anchor_height = load_le<std::uint64_t>(bytes.data() + 38);
  statement.anchor_block_id = fixed_bytes<32>(bytes.subspan<46, 32>());
  statement.authorization_height = load_le<std::uint64_t>(bytes.data() + 78);
  statement.authorization_block_id = fixed_bytes<32>(bytes.subspan<86, 32>());
  statement.roster_sequence = load_le<std::uint64_t>(bytes.data() + 118);
  statement.roster_digest = fixed_bytes<32>(bytes.subspan<126, 32>());
  if (expected_chain_id == Id{} || statement.chain_id != expected_chain_id) {
    return std::unexpected(Refusal::chain_mismatch);
  }
  if (statement.authorization_height < statement.anchor_height)
    return std::unexpected(Refusal::height_order);
  return statement;
}

CertificateResult<> Vote::verify(const Statement& statement, const ActiveRoster& roster) const {
  if (signer_slot >= ActiveRoster::SLOTS) return std::unexpected(Refusal::signer_slots);
  const auto message = KORVANE_TRY(statement.encode());
  if (!crypto::ml_dsa_verify(roster.keys[signer_slot], SIGNATURE_CONTEXT, message, signature)) {
    return std::unexpected(Refusal::signature);
  }
  return {};
}

CertificateResult<Bytes> Certificate::encode() const {
  if (!has_two_signers(votes)) return std::unexpected(Refusal::signer_slots);
  const auto head = KORVANE_TRY(statement.encode());
  ByteWriter writer(BYTES);
  writer.bytes(head);
  for (const Vote& vote : votes) writer.u8(vote.signer_slot).bytes(vote.signature);
  return std::move(writer).take();
}

CertificateResult<Certificate> Certificate::decode(ByteView bytes, const Id& expected_chain_id) {
  if (bytes.size() != BYTES) return std::unexpected(Refusal::malformed);
  Certificate certificate;
  certificate.statement =
      KORVANE_TRY(Statement::decode(bytes.first(Statement::BYTES), expected_chain_id));
  for (std::size_t i = 0; i < certificate.votes.size(); ++i) {
    const ByteView vote = bytes.subspan(Statement::BYTES + i * Vote::BYTES, Vote::BYTES);
    certificate.votes[i] = {vote[0], fixed_bytes<3309>(vote.last<3309>())};
  }
  if (!has_two_signers(certificate.votes)) return std::unexpected(Refusal::signer_slots);
  return certificate;
}

CertificateResult<> Certificate::check_signatures(const ActiveRoster& roster) const {
  if (!has_two_signers(votes)) return std::unexpected(Refusal::signer_slots);
  if (!check_roster_keys(roster)) return std::unexpected(Refusal::roster_keys);
  for (const Vote& vote : votes) KORVANE_TRY(vote.verify(statement, roster));
  return {};
}

CertificateResult<CertificateEvaluation> Certificate::evaluate_current(
    const AuthorizationWitness& witness, const VerifiedHeaders& headers,
    const ChainPosition& position, const GovernanceState& current,
    std::uint64_t governance_bound) const {
  if (current.network_id() != position.chain_id || current.height() != position.height ||
      statement.chain_id != current.network_id()) {
    return std::unexpected(Refusal::witness);
  }
  const WitnessBinding binding =
      KORVANE_TRY(witness.verify_binding(statement, headers, governance_bound));
  const GovernanceState authorizing = KORVANE_TRY(or_error(
      GovernanceState::decode_component(binding.governance, binding.chain_id), Refusal::witness));
  const ActiveRoster& roster = authorizing.roster();
  const Id roster_digest = roster.digest(statement.chain_id);
  if (authorizing.height() != binding.height || binding.height < roster.activation_height ||
      roster.sequence != statement.roster_sequence || roster_digest != statement.roster_digest) {
    return std::unexpected(Refusal::witness);
  }
  KORVANE_TRY(check_signatures(roster));

  const ActiveRoster& now = current.roster();
  if (statement.roster_sequence < now.sequence) return OlderRosterCertificate{};
  if (statement.roster_sequence > now.sequence ||
      now.digest(current.network_id()) != roster_digest) {
    return std::unexpected(Refusal::witness);
  }
  const Id local = KORVANE_TRY(or_error(headers.id(statement.anchor_height), Refusal::witness));
  if (local != statement.anchor_block_id) {
    return ConflictingCertificate{statement.anchor_height, local, statement.anchor_block_id};
  }
  return CurrentCertificate{statement.anchor_height, local};
}

}  // namespace korvane::ledger
