#pragma once

#include "chain/ledger/checkpoints/packet.hpp"
#include "node/chain_store/branches/snapshots.hpp"
#include "node/chain_store/store/store.hpp"

namespace korvane::publication {

// What is wrong with a packet about checkpoints, or with what this node knows of them.
enum class ObservationError : std::uint8_t {
  unavailable,  // nothing can be said yet, or it is of no use
  rejected,
  invalid_signature,
  current_quorum_conflict,  // two who sign now have signed against our chain
  authorization_pending,
  evidence_unavailable,  // of such a conflict nothing can be written
};
std::string_view code(ObservationError error);

template <class T = void>
using Observed = std::expected<T, ObservationError>;
inline const std::unexpected UNAVAILABLE(ObservationError::unavailable);

using BranchHeaders = std::optional<chain_store::branches::CheckpointHeaders>;

// The chain and its branches, as packets about checkpoints are compared with them.
class ObservedChain {
 public:
  ObservedChain(const chain_store::Store& store, const BranchHeaders& branches)
      : store_(store), branches_(branches) {}

  const chain_store::Store& store() const { return store_; }
  std::uint64_t height() const { return store_.engine().height(); }
  // Of those who sign now.
  const ledger::ActiveRoster& roster() const { return store_.engine().state().governance.roster(); }

  Observed<ledger::Header> header(std::uint64_t height) const;
  // Also on a branch.
  Observed<ledger::Header> exact_header(std::uint64_t height, const Id& block_id) const;

  // Our blocks at the heights of the statement, whichever they are.
  struct Positions {
    ledger::Header authorization, anchor;

    bool are_of(const ledger::Statement& statement) const;
  };
  Observed<Positions> positions(const ledger::Statement& statement) const;

  // Who may sign, as the witness proves for this block.
  Observed<ledger::ActiveRoster> authority(const ledger::Statement& statement,
                                           const ledger::AuthorizationWitness& witness,
                                           const ledger::Header& authorization) const;
  Observed<> check_vote(const ledger::CheckpointVote& vote) const;
  // Whether those who sign now have signed it.
  Observed<> authenticate(const ledger::Certificate& certificate) const;

  // The block at this height below the statement's anchor, on the branch of its authorization.
  Observed<Id> certified_ancestor(const ledger::Statement& statement,
                                  const ledger::Header& authorization, std::uint64_t height) const;

 private:
  const chain_store::Store& store_;
  const BranchHeaders& branches_;
};

Observed<> check_signatures(const ledger::Certificate& certificate,
                            const ledger::ActiveRoster& roster);

}  // namespace korvane::publication
