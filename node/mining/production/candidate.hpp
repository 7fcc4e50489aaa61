#pragma once

#include "node/mining/production/context.hpp"
#include "node/mining/production/proof_workspace.hpp"
#include "node/mining/production/settlement_check.hpp"
#include "node/mining/production/staging.hpp"

namespace korvane::mining {

// When each step towards a template began and ended.
struct TemplateStages {
  std::optional<Instant> accepted;  // its parent, if that is known
  Instant ready;                    // to mine on it
  Instant preparation;
  Instant assembly, assembled;
  Instant wait, proving, proved;  // `wait` for the prover
  Instant work, prepared;         // the header

  service_files::TemplateTiming timing() const;
};

// A template whose nonce is searched, and the state of the chain that it was made for.
struct Candidate {
  block_building::Work work;
  BlockPosition parent;
  std::vector<Id> statement_ids;  // of its payments, by rank
  std::vector<Id> padding_ids;
  std::uint64_t generation = 0;  // of the driver
  std::uint64_t revision = 0;    // of the canonical chain
  std::unique_ptr<SettlementVerification> settlement = std::make_unique<SettlementVerification>();
  SearchedTemplate searched;
  TemplateStages stages;
  Instant earliest;  // when it may be searched
  HeldRequest request;
  bool first_hash_reported = false;
};

// Reads flags only, so that it can be asked before each hash.
SearchOrder order_of(const Context& context, const Candidate& candidate, const Cancellation& round);

// Whether the template is worth more batches. Asked a few times a second, and after a pause with
// `paused`. Waits while the next block is on its way.
Outcome<bool> may_search(const Context& context, const Candidate& candidate,
                         const Cancellation& round, bool paused);

// Writes down what a batch has done.
Outcome<> publish(const Context& context, Candidate& candidate, const Batch& batch);

// What became of a solution.
struct Solved {
  std::optional<ledger::CommittedBlock> block;  // it is part of the chain
  std::string_view refusal;                     // else a short word
  bool unresolved = false;  // nobody knows: the chain has moved while it was refused
  bool receipt_failed = false;
};
// The nonce of the work is the solution, which the batch has found.
Outcome<Solved> observe_solution(const Context& context, Candidate& candidate, const Batch& batch,
                                 const Cancellation& round);

}  // namespace korvane::mining
