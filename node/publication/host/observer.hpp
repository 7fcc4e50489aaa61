#pragma once

#include <deque>

#include "foundation/concurrency/limits/budget.hpp"
#include "node/publication/export_directory/observation_evidence.hpp"
#include "node/publication/host/observed_chain.hpp"

namespace korvane::publication {

// A packet about a checkpoint that is what it says.
enum class Observation : std::uint8_t {
  accepted,      // and the host wants it
  stale_roster,  // of signers who were replaced since
  pending_authorization,
  retirement_observed,  // its authorization was left by our chain
  other_branch,         // certifies one, to which this node should go
};

// Judges what peers say about checkpoints, and remembers what speaks against our own chain. Once
// two signers have signed against it, the node signs and publishes nothing any more.
//
// It has a lock of its own, which comes after the owner lock.
//
// Where the chain is chosen by checkpoints, its final one is what others are compared with. Other
// networks remember every certificate, also one whose authorization they do not have yet.
class Observer {
 public:
  explicit Observer(Budget budget) : budget_(std::move(budget)) {}

  // Goes on with what earlier runs have seen. Before the first packet.
  Result<> open_evidence(const std::string& export_directory, const chain_store::Store& store);

  Observed<Observation> observe(const chain_store::Store& store, const BranchHeaders& branches,
                                const ledger::Incoming& packet);
  // Often, under the owner lock.
  void reconcile(const chain_store::Store& store, const BranchHeaders& branches);

  // Why nothing may be signed or published now.
  std::optional<ObservationError> trouble() const;
  std::optional<std::uint64_t> highest_quorum() const { return highest_quorum_; }
  // The authorization of a certificate that this node does not have. Each call names the next.
  struct Missing {
    std::uint64_t height = 0;
    Id block_id;
  };
  std::optional<Missing> next_missing();
  // The highest certificate of another branch that our final block does not speak against. The
  // chain should go there, whatever its work. Only where the chain is chosen by checkpoints.
  const std::optional<ledger::Certificate>& certified_elsewhere() const {
    return certified_elsewhere_;
  }

 private:
  struct RetainedObservation {
    ledger::CheckpointCertificate packet;
    Budget::Reservation book;
  };

  Observed<Observation> check(const ObservedChain& chain, const ledger::Incoming& packet);
  Observed<Observation> check_proposal(const ObservedChain& chain,
                                       const ledger::CheckpointProposal& proposal) const;
  Observed<Observation> check_vote(const ObservedChain& chain, const ledger::CheckpointVote& vote);
  Observed<Observation> check_bounded(const ObservedChain& chain,
                                      const ledger::CheckpointCertificate& packet);
  Observed<> compare_with_final(const ObservedChain& chain,
                                const ledger::CheckpointCertificate& packet);
  Observed<Observation> remember_branch(const ObservedChain& chain,
                                        const ledger::Certificate& certificate);

  bool is_known(const ObservedChain& chain, const ledger::CheckpointCertificate& packet) const;
  // On networks without that choice.
  Observed<Observation> check_retaining(const ObservedChain& chain,
                                        const ledger::CheckpointCertificate& packet);
  Observed<Observation> evaluate(const ObservedChain& chain,
                                 const ledger::CheckpointCertificate& packet) const;
  Observed<> preserve_quorum(const ledger::Certificate& certificate,
                             const ledger::ActiveRoster& roster);
  Observed<> retain(const ledger::CheckpointCertificate& packet);
  void forget(const ledger::Statement& statement);
  Observed<> watch_retired(const ObservedChain& chain, const ledger::Statement& statement);
  void reconcile_view(const ObservedChain& chain);
  Result<> open_retirement(const chain_store::Store& store);

  Budget budget_;
  std::optional<PublicExport> evidence_;
  std::optional<std::uint64_t> highest_quorum_;
  // What each signer was first heard to vote for, of the newest anchor.
  std::array<std::optional<ledger::Statement>, ledger::ActiveRoster::SLOTS> voted_;
  std::optional<ledger::Certificate> certified_elsewhere_;
  std::deque<ledger::CheckpointCertificate> known_;  // the last ones that hold on our chain
  std::optional<ObservationError> failure_;          // for good
  std::optional<ObservationError> status_;
  std::vector<RetainedObservation> retained_;  // their authorization is not known yet
  std::size_t next_missing_ = 0;
  std::optional<RetiredAnchor> retirement_;
};

}  // namespace korvane::publication
