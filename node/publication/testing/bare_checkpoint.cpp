#include "node/publication/testing/bare_checkpoint.hpp"

#include "chain/ledger/testing/governors.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::publication {

using chain_store::Store;

PreparedCheckpoint prepare_bare_checkpoint(const Store& store, const PublicExport& files,
                                           ByteView snapshot) {
  const ledger::Engine& engine = store.engine();
  const ledger::Header anchor =
      must(store.compact(eligible_anchor(engine.height()).value())).header;
  const ledger::Header tip = must(store.compact(engine.height())).header;
  const ledger::CheckpointProposal proposal = must(current_proposal(store, anchor));
  CheckpointSnapshot written = must(CheckpointSnapshot::write_beforehand(
      files.directory(), proposal, snapshot, PreparationBounds::of(store), true));
  const ImmutableContext context = ImmutableContext::of(engine.genesis());
  ValidatedArchive archive;
  archive.identity.anchor = anchor;
  archive.identity.context = context;
  archive.authorization = tip;
  archive.roster_digest = engine.state().governance.roster().digest(context.network_id);
  archive.proposal = proposal;
  archive.files = std::move(written);
  return must(PreparedCheckpoint::from_validated_archive(store, std::move(archive)));
}

CertifiedCheckpoint certify_bare_checkpoint(const Store& store, PreparedCheckpoint prepared,
                                            std::uint64_t published_at) {
  static const ledger::Governors governors;
  const ledger::Statement& statement = prepared.statement();
  const std::array votes{governors.vote(statement, 0), governors.vote(statement, 2)};
  return must(std::move(prepared).certify(store, votes, published_at));
}

}  // namespace korvane::publication
