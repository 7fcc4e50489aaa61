#include "node/chain_store/testing/stored_chain.hpp"

namespace korvane::chain_store {

using ledger::BlockMaker;

StoredChain::StoredChain(Store::Path directory, WorkerPool& pool)
    : directory_(std::move(directory)),
      pool_(pool),
      prover_(network_.genesis.proof_genesis()),
      verifier_(network_.genesis.proof_genesis(), pool),
      maker_(prover_, verifier_, pool) {}

Result<Store> StoredChain::create() const {
  auto identity = KORVANE_TRY(
      or_text(identity::NativeIdentity::initialize(directory_, genesis().peer_binding()),
              "no identity can be made in this folder; is it new or closed to others?"));
  Store store = KORVANE_TRY(Store::create(file(), genesis(), pool_));
  KORVANE_TRY(store.enable_authenticated_restart(std::move(identity)));
  return store;
}

Result<Store> StoredChain::resume() const {
  return Store::resume_existing(file(), genesis(), pool_);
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
  return store.append(block.header, block.body, verifier_);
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
