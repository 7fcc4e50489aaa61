#pragma once

#include <memory>
#include <variant>
#include <vector>

#include "chain/ledger/blocks/transaction.hpp"
#include "chain/proofs/settlement/settlement_witness.hpp"

namespace korvane::block_building {

// A transaction for the next block, with what its miner must know of the fee.
struct ReadyPosition {
  ledger::Transaction transaction;
  proofs::FeeOpening opening;
  bool padding = false;  // the node's own, to fill the block
};

// Padding whose proof is made together with the block's settlement.
class DeferredPadding {
 public:
  virtual ~DeferredPadding() = default;
  virtual const ledger::PublicRecord& record() const = 0;
};

using CandidatePosition = std::variant<ReadyPosition, std::unique_ptr<DeferredPadding>>;
using CandidatePositions = std::vector<CandidatePosition>;

}  // namespace korvane::block_building
