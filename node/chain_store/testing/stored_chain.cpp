#include "node/chain_store/testing/stored_chain.hpp"

#include "chain/ledger/testing/development_chain.hpp"
#include "node/chain_store/retention/checkpoint_archives.hpp"

namespace korvane::chain_store {

using ledger::BlockMaker;

namespace {

ledger::FixtureNetwork made(StoredChain::Network kind) {
  return kind == StoredChain::Network::generations
             ? ledger::FixtureNetwork::for_nodes(ledger::development_rules().chain_id)
             : ledger::FixtureNetwork();
}

}  // namespace

StoredChain::StoredChain(Store::Path directory, WorkerPool& pool, Network network)
    : directory_(std::move(directory)),
      pool_(pool),
      network_(made(network)),
      prover_(network_.genesis.proof_genesis()),
      verifier_(network_.genesis.proof_genesis(), pool),
      maker_(prover_, verifier_, pool) {}

StoredChain::Network StoredChain::network_in(const Store::Path& directory) {
  return generations::GenerationControl::exists(directory) ? Network::generations
                                                           : Network::one_file;
}

Result<Store> StoredChain::create() const {
  auto identity = KORVANE_TRY(
      or_text(identity::NativeIdentity::initialize(directory_, genesis().peer_binding()),
              "no identity can be made in this folder; is it new or closed to others?"));
  return generations::initialize_selected(directory_, genesis(), pool_, std::move(identity));
}

Result<Store> StoredChain::create_at(const Store::Path& file) const {
  return Store::create(file, genesis(), pool_);
}

Result<Store> StoredChain::resume() const {
  return generations::resume_selected(directory_, genesis(), pool_);
}

Result<Store> StoredChain::audit_of(const Store::Path& file) const {
  return Store::audit_existing(file, genesis(), pool_, verifier_);
}

Result<ledger::MadeBlock> StoredChain::make(const Store& store, BlockMaker::Content content) {
  if (store.engine().height() + 1 < BlockMaker::first_height(content.transfers)) {
    content.transfers = 0;
  }
  return maker_.make(store.engine(), content);
}

Result<ledger::CommittedBlock> StoredChain::grow(Store& store, const BlockMaker::Content& content) {
  const ledger::MadeBlock block = KORVANE_TRY(make(store, content));
  return append(store, block.header, block.body);
}

Result<ledger::CommittedBlock> StoredChain::append(Store& store, const ledger::Header& header,
                                                   const ledger::Body& body) const {
  auto committed = KORVANE_TRY(store.append(header, body, verifier_));
  KORVANE_TRY(archive(store));
  return committed;
}

Result<ledger::CommittedBlock> StoredChain::govern(Store& store, ledger::SignedAction action) {
  BlockMaker::Draft draft;
  draft.governance_actions.push_back(std::move(action));
  KORVANE_TRY(maker_.fill(store.engine(), draft, 16, 0));
  const ledger::Body body = KORVANE_TRY(maker_.compose(store.engine(), std::move(draft)));
  const ledger::Header header = KORVANE_TRY(maker_.seal(store.engine(), body));
  return append(store, header, body);
}

Result<> StoredChain::archive(Store& store) {
  const bool due = store.engine().height() % retention::ARCHIVE_SPACING == 0;
  if (!due || !store.keeps_rows()) return {};
  return retention::archive_checkpoint_anchor(store);
}

Result<> StoredChain::remember_notes(const Store& store, std::size_t transfers) {
  const std::uint64_t height = store.engine().height();
  const std::uint64_t blocks = std::min(height, BlockMaker::first_height(transfers));
  for (std::uint64_t i = height - blocks + 1; i <= height; ++i) {
    const StoredBlock block = KORVANE_TRY(store.block(i));
    maker_.learn(block.body);
  }
  return {};
}

}  // namespace korvane::chain_store
