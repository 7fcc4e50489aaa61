#pragma once

#include <map>
#include <vector>

#include "chain/proofs/testing/marked_proofs.hpp"
#include "desktop/wallet_engine/payments/duv_payment.hpp"
#include "desktop/wallet_engine/testing/person.hpp"

namespace korvane::wallet_engine {

// A network as wallets see it: it takes packets and puts them into blocks. It keeps no state of a
// node and no proofs of blocks, so thousands of blocks take seconds.
class PaymentNetwork {
 public:
  // With RandomX, any hash must do.
  explicit PaymentNetwork(WorkerPool& pool,
                          ledger::FixtureNetwork network = ledger::FixtureNetwork());

  const ledger::Genesis& genesis() const { return network_.genesis; }
  std::uint64_t height() const { return blocks_.size(); }
  const ServedBlock& block(std::uint64_t height) const { return blocks_[height - 1].served; }
  // The transactions of a block that are no padding.
  const std::vector<Id>& payments(std::uint64_t height) const {
    return blocks_[height - 1].payments;
  }
  PaymentProofs proofs() const { return {prover_, verifier_}; }

  // Refuses what no later block could hold.
  Result<> submit(ByteView packet);

  // The next block, with all payments that wait. Somebody gets five coins of this value.
  void add_block(const proofs::PaymentAddress& miner, std::uint64_t coins);
  void add_blocks(std::size_t count);
  // The last blocks go, and with them what they held and what waited for the next one.
  struct Branch;
  Branch orphan(std::size_t blocks);
  // They take the place of all that came after they had gone, which is given back.
  Branch bring_back(const Branch& branch);
  // Of the next blocks. Slow ones have little work.
  std::uint64_t seconds_between_blocks = 300;

 private:
  struct Block {
    ServedBlock served;
    std::vector<Id> payments;
    std::vector<ledger::Nullifier> nullifiers;
  };
  bool is_spent(const ledger::PublicRecord& record) const;

  ledger::FixtureNetwork network_;
  proofs::MarkedProver prover_;
  proofs::MarkedVerifier verifier_;
  LightState observer_;
  std::vector<Block> blocks_;
  std::vector<ledger::Transaction> waiting_;
  std::set<ledger::Nullifier> spent_;
  std::uint32_t random_ = 0;
};

struct PaymentNetwork::Branch {
  std::uint64_t parent = 0;  // height of the block below it
  std::vector<Block> blocks;
  std::vector<ledger::Transaction> waiting;
};

}  // namespace korvane::wallet_engine
