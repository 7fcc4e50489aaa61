#pragma once

#include <functional>

#include "chain/ledger/blocks/reward_record.hpp"
#include "chain/ledger/economics/reward_allocation.hpp"
#include "chain/ledger/state/state.hpp"
#include "node/block_building/templates/position.hpp"
#include "node/block_building/templates/prepare_error.hpp"

namespace korvane::block_building {

template <class T>
using PreparationResult = std::expected<T, PrepareError>;

// Whom a block pays, and how.
struct RewardRecipient {
  proofs::PaymentAddress address;
  proofs::RewardMode mode;
};

// The transactions and rewards of a block with the proof of its settlement.
struct ProvedCandidate {
  std::vector<ledger::Transaction> transactions;  // by rising statement id
  std::vector<ledger::RewardRecord> rewards;
  ledger::RewardRecord fee_output;
  Bytes settlement_proof;
  SecretBytes reward_secrets;  // with them the miner finds his reward again
};

class PreparedCandidate {
 public:
  virtual ~PreparedCandidate() = default;
  // `beside` runs at the same time on the prover's pool; it may be empty.
  virtual Result<ProvedCandidate> prove(const proofs::BlockProver& prover,
                                        const std::function<void()>& beside) = 0;
};

// Puts transactions and rewards of a block together, and makes padding.
class CandidateMaker {
 public:
  // What the block is put on: the chain's state, or that behind a block which is still being
  // stored.
  struct Base {
    const ledger::TemplateState& state;
    const ledger::ChainHead& head;
    const ledger::Config& rules;
    bool reduced_minimum = false;
  };

  virtual ~CandidateMaker() = default;

  virtual PreparationResult<std::unique_ptr<PreparedCandidate>> prepare_candidate_positions(
      const Base& base, CandidatePositions positions, std::uint64_t timestamp,
      const RewardRecipient& recipient, const ledger::RewardAllocation& allocation) = 0;
  virtual Result<CandidatePositions> prepare_deferred_padding(const ledger::State& chain,
                                                              std::size_t count) = 0;
};

}  // namespace korvane::block_building
