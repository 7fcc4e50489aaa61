#include "node/chain_driver/testing/driven_chain.hpp"

#include "chain/ledger/testing/mined_chain.hpp"

namespace korvane::chain_driver {

DrivenChain::DrivenChain(WorkerPool& pool)
    : chain_(directory_.path(), pool),
      driver(must(Driver::create(
          must(chain_.create()),
          std::make_shared<const proofs::MarkedVerifier>(genesis().proof_genesis(), pool),
          bodies))) {}

ledger::MadeBlock DrivenChain::make(const ledger::BlockMaker::Content& content) {
  return must(chain_.make(driver.lock_always()->store(), content));
}

void DrivenChain::grow(std::size_t blocks, const ledger::BlockMaker::Content& content) {
  for (std::size_t i = 0; i < blocks; ++i) {
    const ledger::MadeBlock block = make(content);
    must(driver.lock_always()->accept_observed_with_receipts(block.header, block.body));
  }
}

}  // namespace korvane::chain_driver
