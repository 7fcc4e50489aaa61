#pragma once

#include <memory>

#include "chain/ledger/execution/engine.hpp"
#include "node/block_building/mempool/mempool.hpp"
#include "node/block_building/mempool/padding_pool.hpp"

namespace korvane::chain_driver {

// Begins to prepare the template of the block behind one that is being accepted, so that a miner
// need not wait for the disk.
class Staging {
 public:
  // A template that nobody may use yet. Whoever drops it ends the work on it.
  class Successor {
   public:
    virtual ~Successor() = default;
  };

  virtual ~Staging() = default;

  // The block was executed on top of this state and is not stored yet. May return nothing.
  virtual std::unique_ptr<Successor> start_verified(const ledger::Engine& engine,
                                                    const ledger::StagedBlock& block,
                                                    const ledger::Header& header,
                                                    const block_building::Mempool& mempool,
                                                    const block_building::PaddingPool& padding) = 0;
  // It is stored, and everybody knows it as the newest. The numbers count changes of branch and of
  // the newest header.
  virtual void published(std::unique_ptr<Successor> successor, const ledger::CommittedBlock& block,
                         std::uint64_t template_generation, std::uint64_t canonical_revision) = 0;
};

}  // namespace korvane::chain_driver
