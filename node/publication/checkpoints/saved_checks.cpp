#include "node/publication/checkpoints/saved_checks.hpp"

#include "node/publication/checkpoints/checkpoint_snapshot.hpp"
#include "node/publication/checkpoints/checkpoint_terms.hpp"

namespace korvane::publication {

using chain_store::Store;
using ledger::ActiveRoster;
using ledger::CheckpointCertificateError;
using ledger::CheckpointProposal;
using ledger::Component;
using ledger::ComponentId;
using ledger::GovernanceState;
using ledger::Header;
using ledger::Statement;

Result<> exact_saved_header(const Header& header, const Id& network_id, std::uint64_t height,
                            const Id& block_id) {
  const auto encoded =
      KORVANE_TRY(or_text(header.encode(), "saved checkpoint header framing invalid"));
  if (Header::decode(encoded, network_id) != header) {
    return fail("saved checkpoint header network or framing invalid");
  }
  const Id id = KORVANE_TRY(or_text(header.id(), "saved checkpoint header identity invalid"));
  if (header.height != height || id != block_id) {
    return fail("saved checkpoint header differs from its exact identity");
  }
  return {};
}

Result<Header> saved_anchor(Store& store, const Statement& statement, const FilePart& snapshot,
                            const proofs::BlockVerifier& verifier) {
  KORVANE_TRY(store.ensure_exportable());
  const std::uint64_t anchor = statement.anchor_height;
  const std::uint64_t authorization = statement.authorization_height;
  if (statement.chain_id != store.engine().genesis().rules().network_id || anchor == 0 ||
      authorization < anchor || authorization - anchor < CONFIRMATIONS ||
      anchor > store.engine().height() || snapshot.size > store.engine().limits().snapshot_bytes) {
    return fail("saved checkpoint has an invalid network, anchor or byte bound");
  }
  const chain_store::CompactRow row = KORVANE_TRY(store.compact(anchor));
  KORVANE_TRY(
      exact_saved_header(row.header, statement.chain_id, anchor, statement.anchor_block_id));
  const Bytes state = KORVANE_TRY(archived_snapshot(store, row.header, verifier));
  const bool same = KORVANE_TRY(holds_exactly(snapshot, state));
  if (!same) return fail("saved checkpoint snapshot differs from durable historical state");
  return row.header;
}

Result<ActiveRoster> witnessed_roster(const Statement& statement,
                                      const ledger::AuthorizationWitness& witness,
                                      const Header& authorization, std::uint64_t most_witness_bytes,
                                      const WitnessTexts& texts) {
  KORVANE_TRY(or_text(witness.check_shape(most_witness_bytes), std::string(texts.encoding)));
  const auto component = Component::from_local_encoding(ComponentId::governance, witness.governance,
                                                        most_witness_bytes);
  if (!component) return fail("checkpoint governance witness exceeds bounds");
  if (std::ranges::find(witness.components, *component) == witness.components.end()) {
    return fail(std::string(texts.binding));
  }
  const auto commitment = ledger::aggregate_descriptors(
      statement.chain_id, authorization.height, authorization.parent_id, witness.components);
  if (!commitment) return fail("invalid checkpoint authorization descriptors");
  if (*commitment != authorization.execution_commitment) return fail(std::string(texts.binding));
  const GovernanceState governance =
      KORVANE_TRY(GovernanceState::decode_component(witness.governance, statement.chain_id));
  const ActiveRoster& roster = governance.roster();
  if (governance.height() != authorization.height ||
      authorization.height < roster.activation_height ||
      roster.sequence != statement.roster_sequence ||
      roster.digest(statement.chain_id) != statement.roster_digest) {
    return fail(std::string(texts.epoch));
  }
  return roster;
}

Result<ActiveRoster> saved_roster(const CheckpointProposal& proposal, const Header& authorization,
                                  std::uint64_t most_witness_bytes) {
  return witnessed_roster(
      proposal.statement, proposal.witness, authorization, most_witness_bytes,
      {.encoding = "invalid saved authorization witness",
       .binding = "saved checkpoint witness differs from its authorization header",
       .epoch = "saved checkpoint witness does not authorize its signer epoch"});
}

Result<> verify_saved_vote(const ActiveRoster& roster, const Statement& statement,
                           const ledger::Vote& vote) {
  const auto verified = vote.verify(statement, roster);
  if (verified) return {};
  switch (verified.error()) {
    case CheckpointCertificateError::signer_slots:
      return fail("checkpoint vote slot is outside the fixed roster");
    case CheckpointCertificateError::signature:
      return fail("checkpoint vote does not authenticate the local candidate");
    default:
      return fail("invalid checkpoint statement");
  }
}

}  // namespace korvane::publication
