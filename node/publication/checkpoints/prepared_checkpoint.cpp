#include "node/publication/checkpoints/prepared_checkpoint.hpp"

#include "node/chain_store/retention/checkpoint_archives.hpp"
#include "node/publication/checkpoints/checkpoint_terms.hpp"
#include "node/publication/checkpoints/saved_checks.hpp"

namespace korvane::publication {

using chain_store::CompactRow;
using chain_store::Store;
using ledger::ActiveRoster;
using ledger::ChainBinding;
using ledger::CheckpointProposal;
using ledger::Header;
using ledger::SnapshotState;
using ledger::Statement;

namespace {

ChainBinding binding_of(const Store& store, const Header& header) {
  const ledger::Genesis& genesis = store.engine().genesis();
  return {genesis.genesis_id(), genesis.rules_digest(), header.parent_id};
}

ImmutableContext chain_of(const Store& store) {
  return ImmutableContext::of(store.engine().genesis());
}

}  // namespace

Result<CheckpointProposal> current_proposal(const Store& store, const Header& anchor) {
  const ledger::Engine& engine = store.engine();
  const Id& network = engine.genesis().rules().network_id;
  const CompactRow tip = KORVANE_TRY(store.compact(engine.height()));
  auto witness = KORVANE_TRY(
      engine.state().checkpoint_witness(binding_of(store, tip.header), engine.limits()));
  const auto commitment = ledger::aggregate_descriptors(network, engine.height(),
                                                        tip.header.parent_id, witness.components);
  if (!commitment) return fail("invalid checkpoint authorization descriptors");
  if (*commitment != tip.header.execution_commitment) {
    return fail("checkpoint authorization differs from the executed current header");
  }
  const ActiveRoster& roster = roster_of(store);
  const Id anchor_id = KORVANE_TRY(or_text(anchor.id(), "invalid checkpoint anchor header"));
  const Statement statement{.chain_id = network,
                            .anchor_height = anchor.height,
                            .anchor_block_id = anchor_id,
                            .authorization_height = engine.height(),
                            .authorization_block_id = engine.tip_id(),
                            .roster_sequence = roster.sequence,
                            .roster_digest = roster.digest(network)};
  KORVANE_TRY(or_text(statement.encode(), "invalid prepared checkpoint statement"));
  KORVANE_TRY(or_text(witness.check_shape(PreparationBounds::of(store).witness_bytes),
                      "invalid prepared checkpoint witness"));
  return CheckpointProposal{statement, std::move(witness)};
}

Result<std::optional<PreparedCheckpoint>> PreparedCheckpoint::prepare(const Store& store,
                                                                      const SnapshotState& anchor,
                                                                      const PublicExport& files) {
  KORVANE_TRY(store.ensure_exportable());
  const ledger::Engine& engine = store.engine();
  const auto height = eligible_anchor(engine.height());
  if (!height) return std::nullopt;
  const ledger::HeaderTip& state_tip = anchor.chain.head().tip;
  if (state_tip.height != *height ||
      anchor.chain.rules().network_id != engine.genesis().rules().network_id) {
    return fail("checkpoint anchor differs from the eligible archived height");
  }
  const CompactRow row = KORVANE_TRY(store.compact(*height));
  const CompactRow tip = KORVANE_TRY(store.compact(engine.height()));
  const Id id = KORVANE_TRY(or_text(row.header.id(), "invalid checkpoint anchor header"));
  const ChainBinding binding = binding_of(store, row.header);
  const Id commitment = KORVANE_TRY(anchor.execution_commitment(binding, engine.limits()));
  if (id != state_tip.id || commitment != row.header.execution_commitment ||
      state_tip.work > engine.state().chain.head().tip.work) {
    return fail("checkpoint anchor state differs from its executed canonical header");
  }
  auto proposal = KORVANE_TRY(current_proposal(store, row.header));
  const auto write = [&]() -> Result<CheckpointSnapshot> {
    const Bytes bytes = KORVANE_TRY(anchor.encode(binding, store.pool(), engine.limits()));
    return CheckpointSnapshot::write_beforehand(files.directory(), proposal, bytes,
                                                PreparationBounds::of(store), true);
  };
  CheckpointSnapshot snapshot = KORVANE_TRY(write());
  PreparedCheckpoint prepared(chain_of(store), std::move(proposal),
                              {row.header, tip.header, roster_of(store)}, std::move(snapshot));
  KORVANE_TRY(prepared.check_current(store));
  return prepared;
}

Result<std::optional<PreparedCheckpoint>> PreparedCheckpoint::prepare_from_archive(
    Store& store, const PublicExport& files, const proofs::BlockVerifier& verifier) {
  KORVANE_TRY(store.ensure_exportable());
  const auto height = eligible_anchor(store.engine().height());
  if (!height) return std::nullopt;
  const SnapshotState anchor =
      KORVANE_TRY(chain_store::retention::checkpoint_anchor(store, *height, verifier));
  return prepare(store, anchor, files);
}

Result<ProposalContext> PreparedCheckpoint::proposal_context(const Store& store,
                                                             const CheckpointProposal& proposal) {
  KORVANE_TRY(store.ensure_exportable());
  const Statement& statement = proposal.statement;
  const std::uint64_t anchor = statement.anchor_height;
  const std::uint64_t authorization = statement.authorization_height;
  if (!statement.encode()) return fail("invalid checkpoint proposal statement");
  const Id& network = store.engine().genesis().rules().network_id;
  if (statement.chain_id != network || store.engine().height() < authorization ||
      authorization - anchor < CONFIRMATIONS || anchor == 0) {
    return fail("checkpoint proposal differs from current execution context");
  }
  const CompactRow anchor_row = KORVANE_TRY(store.compact(anchor));
  const CompactRow row = KORVANE_TRY(store.compact(authorization));
  const Id anchor_id =
      KORVANE_TRY(or_text(anchor_row.header.id(), "invalid checkpoint anchor identity"));
  const Id id = KORVANE_TRY(or_text(row.header.id(), "invalid checkpoint authorization identity"));
  if (anchor_id != statement.anchor_block_id || id != statement.authorization_block_id) {
    return fail("checkpoint preparation is outside the executed canonical prefix");
  }
  constexpr std::string_view EPOCH = "checkpoint witness does not authorize its signer epoch";
  ActiveRoster roster = KORVANE_TRY(witnessed_roster(
      statement, proposal.witness, row.header, PreparationBounds::of(store).witness_bytes,
      {.encoding = "invalid checkpoint authorization witness",
       .binding = "checkpoint witness differs from executed authorization header",
       .epoch = EPOCH}));
  if (roster.digest(network) != roster_of(store).digest(network)) return fail(std::string(EPOCH));
  return ProposalContext{anchor_row.header, row.header, std::move(roster)};
}

Result<PreparedCheckpoint> PreparedCheckpoint::from_proposal(
    Store& store, CheckpointProposal proposal, const PublicExport& files,
    const proofs::BlockVerifier& verifier) {
  ProposalContext context = KORVANE_TRY(proposal_context(store, proposal));
  const auto write = [&]() -> Result<CheckpointSnapshot> {
    const Bytes bytes = KORVANE_TRY(archived_snapshot(store, context.anchor, verifier));
    return CheckpointSnapshot::write_beforehand(files.directory(), proposal, bytes,
                                                PreparationBounds::of(store), true);
  };
  CheckpointSnapshot snapshot = KORVANE_TRY(write());
  PreparedCheckpoint prepared(chain_of(store), std::move(proposal), std::move(context),
                              std::move(snapshot));
  KORVANE_TRY(prepared.check_current(store));
  return prepared;
}

Result<PreparedCheckpoint> PreparedCheckpoint::from_validated_archive(const Store& store,
                                                                      ValidatedArchive archive) {
  KORVANE_TRY(archive.check_current(store));
  KORVANE_REQUIRE(archive.proposal, "the archive was made to check files");
  CheckpointProposal& proposal = *archive.proposal;
  const Id anchor = KORVANE_TRY(or_text(archive.identity.anchor.id(), "invalid checkpoint anchor"));
  if (archive.identity.anchor.height != proposal.statement.anchor_height ||
      anchor != proposal.statement.anchor_block_id) {
    return fail("checkpoint preparation differs from independently validated archive");
  }
  ProposalContext context = KORVANE_TRY(proposal_context(store, proposal));
  PreparedCheckpoint prepared(chain_of(store), std::move(proposal), std::move(context),
                              std::move(archive.files));
  prepared.reservation_ = std::move(archive.reservation);
  prepared.identity_ = std::move(archive.identity);
  KORVANE_TRY(prepared.check_current(store));
  return prepared;
}

PreparedCheckpoint PreparedCheckpoint::from_saved(CandidateParts saved, ProposalContext context,
                                                  ValidatedArchive archive) {
  PreparedCheckpoint prepared(
      archive.identity.context, std::move(saved.proposal), std::move(context),
      {std::move(saved.snapshot), archive.identity.snapshot_digest, nullptr, nullptr});
  archive.snapshot = {};
  // The prepared checkpoint takes far less memory than the state did, so most of it is released.
  static_cast<void>(archive.reservation.shrink_to(kept_bytes(prepared.proposal_)));
  prepared.reservation_ = std::move(archive.reservation);
  prepared.identity_ = std::move(archive.identity);
  return prepared;
}

Result<PreparedCheckpoint> PreparedCheckpoint::restore_prefix(
    Store& store, CandidateParts saved, const proofs::BlockVerifier& verifier) {
  KORVANE_TRY(store.ensure_exportable());
  const Statement& statement = saved.proposal.statement;
  if (store.engine().height() < statement.authorization_height) {
    return fail("saved checkpoint authorization is above the canonical prefix");
  }
  const Header anchor = KORVANE_TRY(saved_anchor(store, statement, saved.snapshot, verifier));
  const CompactRow row = KORVANE_TRY(store.compact(statement.authorization_height));
  KORVANE_TRY(exact_saved_header(row.header, statement.chain_id, statement.authorization_height,
                                 statement.authorization_block_id));
  ActiveRoster roster = KORVANE_TRY(
      saved_roster(saved.proposal, row.header, PreparationBounds::of(store).witness_bytes));
  const Id digest = KORVANE_TRY(blake3_of(saved.snapshot));
  PreparedCheckpoint prepared(chain_of(store), std::move(saved.proposal),
                              {anchor, row.header, std::move(roster)},
                              {std::move(saved.snapshot), digest, nullptr, nullptr});
  KORVANE_TRY(prepared.check_prefix(store));
  return prepared;
}

Result<PreparedCheckpoint> PreparedCheckpoint::restore(Store& store, CandidateParts saved,
                                                       const proofs::BlockVerifier& verifier) {
  PreparedCheckpoint prepared = KORVANE_TRY(restore_prefix(store, std::move(saved), verifier));
  KORVANE_TRY(prepared.check_current(store));
  return prepared;
}

Result<> PreparedCheckpoint::check_prefix(const Store& store) const {
  constexpr std::string_view MOVED =
      "prepared checkpoint no longer matches the canonical current signer context";
  KORVANE_TRY(store.ensure_exportable());
  if (ImmutableContext::of(store.engine().genesis()) != context_ ||
      store.engine().height() < authorization_.height) {
    return fail(std::string(MOVED));
  }
  for (const Header* header : {&anchor_, &authorization_}) {
    const CompactRow row = KORVANE_TRY(store.compact(header->height));
    if (row.header != *header) return fail(std::string(MOVED));
  }
  return {};
}

Result<> PreparedCheckpoint::check_current(const Store& store) const {
  KORVANE_TRY(check_prefix(store));
  if (roster_of(store).digest(context_.network_id) != roster_.digest(context_.network_id)) {
    return fail("checkpoint signer epoch is no longer current");
  }
  return {};
}

Result<ledger::Vote> PreparedCheckpoint::sign(const Store& store, std::uint8_t slot,
                                              const crypto::MlDsaKey& key,
                                              std::span<const std::uint8_t, 32> randomness) const {
  KORVANE_TRY(check_current(store));
  const auto message = KORVANE_TRY(or_text(statement().encode(), "invalid checkpoint statement"));
  const ledger::Vote vote{slot, key.sign(ledger::Vote::SIGNATURE_CONTEXT, message, randomness)};
  KORVANE_TRY(verify_saved_vote(roster_, statement(), vote));
  return vote;
}

Result<CertifiedCheckpoint> PreparedCheckpoint::certify(const Store& store,
                                                        const std::array<ledger::Vote, 2>& votes,
                                                        std::uint64_t published_at) && {
  KORVANE_TRY(check_current(store));
  const ledger::Certificate certificate{statement(), votes};
  KORVANE_TRY(or_text(certificate.check_signatures(roster_),
                      "checkpoint requires two distinct authorized signatures"));
  if (published_at > GREATEST_JSON_NUMBER) {
    return fail("checkpoint publication time exceeds projection bounds");
  }
  return CertifiedCheckpoint(std::move(*this), certificate, published_at);
}

}  // namespace korvane::publication
