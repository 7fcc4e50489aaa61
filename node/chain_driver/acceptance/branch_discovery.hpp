#pragma once

#include <map>
#include <variant>

#include "foundation/concurrency/time/clock.hpp"
#include "node/chain_driver/acceptance/header_hub.hpp"
#include "node/chain_store/branches/discovery_ledger.hpp"
#include "node/peers/bodies/ownership/body_claim.hpp"

namespace korvane::chain_driver {

using chain_store::branches::BranchStore;
using chain_store::branches::DiscoveryLedger;
using chain_store::branches::DiscoveryLimits;
using chain_store::branches::DiscoveryRequest;
using chain_store::branches::Position;

// What a session does next to learn of the branch that its peer follows.
struct HeaderStep {  // ask for the header
  DiscoveryRequest request;
};
struct BodyStep {  // ask for the body
  DiscoveryRequest request;
  ledger::Header header;
  peers::BodyClaim claim;
};
struct CheckStep {};   // ask again: more was found than is checked in one go
struct NoStep {};      // nothing for now
struct Discovered {};  // there is nothing more to learn of it
using DiscoveryStep = std::variant<HeaderStep, BodyStep, CheckStep, NoStep, Discovered>;

// Whose branch it is.
enum class DiscoveryMode : std::uint8_t {
  pinned,        // the operator trusts this peer, or signers vouch for the branch: it is kept
  headers_only,  // the same, without bodies
  mesh,          // a stranger: only what has more work than our chain is worth anything
};

// Finds the branches that peers follow and fetches them into the branch store. Strangers decide
// what it is offered: each has books of his own, and no proof of work is made before all headers up
// to our own chain are there, fit and claim enough.
//
// Used under the owner lock.
class BranchDiscovery {
 public:
  // The clock must outlive it. A registry has one discovery at most.
  static Result<BranchDiscovery> create(const ledger::Genesis& genesis,
                                        const peers::body_ownership::Registry& bodies,
                                        const Clock& clock, const DiscoveryLimits& limits = {});

  // What it works on.
  struct Chain {
    const chain_store::Store& store;
    BranchStore& branches;
    std::optional<Position> finalized;
    const HeaderHub* hub = nullptr;  // may be missing
  };
  // `target` is any block of the peer's chain; from one that is more than 128 above our tip the way
  // back may be too long. Every request comes back by one of the functions below.
  Result<DiscoveryStep> next(const Chain& chain, const Position& target, const Id& peer,
                             DiscoveryMode mode);
  // Nothing: the peer does not have it.
  Result<> received(const DiscoveryRequest& request, const std::optional<ledger::Header>& header);
  Result<> body(BranchStore& branches, const DiscoveryRequest& request,
                const ledger::Header& header, const ledger::Body& body);
  Result<> deferred(const DiscoveryRequest& request);
  // A body of another branch is gone, and has to come again.
  void look_again() {
    for (auto& [id, books] : peers_) books.ledger.look_again();
  }

  // Whether a block of another branch that a peer has relayed is worth keeping. Not if he has shown
  // us invented ones. It takes nothing from the search for the branch that he follows.
  Result<bool> admits(const ledger::Header& header, const Id& peer);

  // All downloads of bodies share one window, which lasts an hour.
  Result<> renew_body_window();
  const peers::body_ownership::Registry& bodies() const { return bodies_; }
  const peers::body_ownership::Scope& body_scope() const { return scope_; }

 private:
  struct Books {
    DiscoveryLedger ledger;
    std::uint64_t asked = 0;  // when last, by the count of all questions
  };
  BranchDiscovery(const ledger::Genesis& genesis, peers::body_ownership::Registry bodies,
                  peers::body_ownership::Scope scope, const Clock& clock,
                  const DiscoveryLimits& limits, Instant start);

  std::uint64_t now_ms();
  DiscoveryLedger& ledger_of(const Id& peer);
  void forget_headers(const Id& asking);
  Result<DiscoveryStep> fetch_body(const Chain& chain, DiscoveryLedger& ledger, const Id& peer,
                                   const Id& candidate, std::span<const ledger::Header> path);

  Id genesis_id_, chain_id_;
  identity::PeerBinding binding_;
  peers::body_ownership::Registry bodies_;
  peers::body_ownership::Scope scope_;
  const Clock* clock_;
  DiscoveryLimits limits_;
  Instant start_;
  std::uint64_t latest_ms_ = 0;
  std::uint64_t window_ = 1;  // number of the window for bodies
  std::uint64_t window_end_ms_;
  std::uint64_t questions_ = 0;
  std::map<Id, Books> peers_;
};

}  // namespace korvane::chain_driver
