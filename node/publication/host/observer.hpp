#pragma once

#include "node/publication/export_directory/observation_evidence.hpp"
#include "node/publication/host/observed_chain.hpp"

namespace korvane::publication {

// A packet about a checkpoint that is what it says.
enum class Observation : std::uint8_t {
  accepted,      // and the host wants it
  stale_roster,  // of signers who were replaced since
  pending_authorization,
  retirement_observed,  // its authorization was left by our chain
};

// Judges what peers say about checkpoints, and remembers what speaks against our own chain. Once
// two signers have signed against it, the node signs and publishes nothing any more.
//
// It has a lock of its own, which comes after the owner lock.
class Observer {
 public:
  Observer() = default;

  // Goes on with what earlier runs have seen. Before the first packet.
  Result<> open_evidence(const std::string& export_directory, const chain_store::Store& store);

  Observed<Observation> observe(const chain_store::Store& store, const BranchHeaders& branches,
                                const ledger::Incoming& packet);
  // Often, under the owner lock.
  void reconcile(const chain_store::Store& store, const BranchHeaders& branches);

  // Why nothing may be signed or published now.
  std::optional<ObservationError> trouble() const;
  std::optional<std::uint64_t> highest_quorum() const { return highest_quorum_; }

 private:
  Observed<Observation> check_bounded_view(const ObservedChain& chain,
                                           const ledger::Incoming& packet);
  Observed<Observation> check_proposal(const ObservedChain& chain,
                                       const ledger::CheckpointProposal& proposal) const;
  Observed<Observation> check_vote(const ObservedChain& chain, const ledger::CheckpointVote& vote);
  Observed<Observation> check_certificate(const ObservedChain& chain,
                                          const ledger::CheckpointCertificate& packet);
  Observed<> compare_with_final(const ObservedChain& chain,
                                const ledger::CheckpointCertificate& packet);

  std::optional<PublicExport> evidence_;
  std::optional<std::uint64_t> highest_quorum_;
  // What the first signer has voted for last. He alone proposes, and proposes nothing else.
  std::optional<ledger::Statement> proposed_;
  std::optional<ObservationError> failure_;  // for good
  std::optional<ObservationError> status_;
};

}  // namespace korvane::publication
