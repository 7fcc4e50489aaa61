#include "node/chain_driver/testing/driven_chain.hpp"

#include "chain/ledger/snapshots/genesis_header_rules.hpp"
#include "chain/ledger/testing/mined_chain.hpp"
#include "node/chain_driver/reorganization/settings.hpp"

namespace korvane::chain_driver {

DrivenChain::DrivenChain(WorkerPool& pool)
    : chain_(directory_.path(), pool),
      driver(must(Driver::create(
          must(chain_.create()),
          std::make_shared<const proofs::MarkedVerifier>(genesis().proof_genesis(), pool),
          bodies))) {
  Driver& owner = *driver.lock_always();
  auto branches = must(chain_store::branches::BranchStore::open_or_create(
      directory_.path("branches.kvdb"), ledger::header_rules(genesis()), {}));
  must(owner.enable_reorganization_with_budget(std::move(branches), {budget, budget, 0}));
}

ledger::MadeBlock DrivenChain::make(const ledger::BlockMaker::Content& content) {
  return must(chain_.make(driver.lock_always()->store(), content));
}

void DrivenChain::grow(std::size_t blocks, const ledger::BlockMaker::Content& content) {
  for (std::size_t i = 0; i < blocks; ++i) {
    const ledger::MadeBlock block = make(content);
    must(driver.lock_always()->accept_observed_with_receipts(block.header, block.body));
  }
}

Result<chain_store::StoredImport> DrivenChain::checkpoint(std::optional<std::uint64_t> height) {
  return chain_store::StoredImport::create(chain_, driver.lock_always()->store(), height);
}

void DrivenChain::settle() {
  const auto owner = driver.lock_always();
  do {
    must(owner->reorganization_tick([](std::uint64_t) { return Result<>(); }));
  } while (!owner->activities_allowed());
}

}  // namespace korvane::chain_driver
