#pragma once

#include "chain/ledger/execution/observation.hpp"
#include "node/chain_driver/acceptance/owner.hpp"
#include "node/chain_store/store/store.hpp"

namespace korvane::ledger {
class CandidateReceipts;
}

namespace korvane::chain_driver {

// The one owner of the node's chain. It lives behind the owner lock, as Guarded<Driver>, and every
// call is made by the holder of that lock.
class Driver final : public Owner {
 public:
  // The verifier must be that of the store's genesis. `bodies` decides who downloads which body.
  static Result<Driver> create(chain_store::Store store,
                               std::shared_ptr<const proofs::BlockVerifier> verifier,
                               peers::body_ownership::Registry bodies);

  struct Head {
    U512 work;  // of all blocks
    Id network_id;
    Id genesis_id;
    BlockPosition tip;
  };
  Result<Head> head() const;
  // Whether blocks can be taken, served and made now.
  bool activities_allowed() const { return store_.ensure_exportable().has_value(); }

  // Is told of each stored block.
  void observe_commits(std::shared_ptr<ledger::CommitObserver> observer) {
    store_.observe(std::move(observer));
  }
  // Is told of blocks from peers whose proofs were refused. False if somebody is told already.
  bool attach_accept_observer(const ledger::RunIdentity& run,
                              std::shared_ptr<ledger::Observer> observer);

  // Takes the next block. `frame` says which peer sent it, if one did; `receipts` are of the
  // transactions that were checked while the body arrived, and may be null.
  Result<ledger::CommittedBlock> accept_observed_with_receipts(
      const ledger::Header& header, const ledger::Body& body,
      const std::optional<ledger::FrameIdentity>& frame = {},
      const ledger::CandidateReceipts* receipts = nullptr);

  const chain_store::Store& store() const { return store_; }
  const ledger::Observation& observation() const { return observation_; }

  Result<BlockPosition> tip() override;
  Result<std::optional<ledger::Header>> header(std::uint64_t height) override;
  Result<std::optional<StoredBody>> body(std::uint64_t height) override;
  Result<std::optional<peers::body_ownership::Authorization>> authorize_body(
      const ledger::Header& header, const identity::PeerBinding& binding,
      Instant deadline) override;
  Result<> accept_received(const ledger::Header& header, peers::FetchedBody body) override;

 private:
  Driver(chain_store::Store store, std::shared_ptr<const proofs::BlockVerifier> verifier,
         peers::body_ownership::Registry bodies)
      : store_(std::move(store)), verifier_(std::move(verifier)), bodies_(std::move(bodies)) {}

  // Whether the header can be that of the next block.
  Result<> qualify_forward_header(const ledger::Header& header) const;
  // All downloads of bodies belong to it.
  Result<peers::body_ownership::Scope> body_scope();

  chain_store::Store store_;
  std::shared_ptr<const proofs::BlockVerifier> verifier_;
  peers::body_ownership::Registry bodies_;
  struct BodyWindow {
    std::uint64_t identity = 0;
    Instant end;
  };
  BodyWindow body_window_;
  ledger::Observation observation_;
  bool observed_ = false;
};

}  // namespace korvane::chain_driver
