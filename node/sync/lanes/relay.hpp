#pragma once

#include <memory>
#include <set>

#include "chain/ledger/headers/header.hpp"
#include "foundation/concurrency/limits/budget.hpp"
#include "foundation/concurrency/limits/deadline.hpp"
#include "foundation/concurrency/threads/guarded.hpp"
#include "node/peers/channel/wire_watch.hpp"
#include "node/service_files/configuration/configuration.hpp"
#include "node/sync/lanes/fixed_relay_policy.hpp"

namespace korvane::sync {

// Passes new blocks on to the few partners that the operator has chosen: a miner to his service
// nodes, and these among themselves. The policy bounds what that may cost. Any thread may use it.
class Relay {
 public:
  // The largest body follows from the chain; a configuration without partners makes a relay that
  // relays nothing.
  static Result<std::unique_ptr<Relay>> create(const service_files::Configuration& configuration,
                                               const Budget& budget);

  // The right to pass one block on to one partner, or to take it from him. The exchange runs behind
  // it as a fence; it ends when the last holder lets it go.
  class Use;
  struct Partner {
    Id fingerprint;
    std::uint64_t session = 0;
    std::uint64_t request = 0;
  };
  // The deadline must expire at the same moment for everybody who gets this block.
  Result<std::shared_ptr<Use>> open(const Partner& partner, const ledger::Header& header,
                                    std::uint64_t body_length, const Deadline& deadline) const;

  bool is_partner(const Id& peer) const { return partners_.contains(peer); }
  // Whether a miner's new blocks go from one of us to the other. `role` is that of the peer.
  bool selected(const Id& peer, std::uint8_t role) const;
  // Whether both of us serve the network, and pass on what still arrives.
  bool forwards(const Id& peer, std::uint8_t role) const;

 private:
  struct Core;
  Relay(const service_files::Configuration& configuration, std::shared_ptr<Core> core);

  const std::set<Id> partners_;
  const std::set<Id> service_partners_;
  const std::uint8_t role_;
  const std::shared_ptr<Core> core_;
};

class Relay::Use final : public peers::WireFence {
 public:
  Use(std::shared_ptr<Core> core, const fixed_relay::Permit& permit, const Deadline& deadline)
      : core_(std::move(core)), permit_(permit), deadline_(deadline) {}
  ~Use() override;

  IoResult<> check_wire(std::uint64_t bytes) override { return apply(bytes, false); }
  IoResult<> account_wire(std::uint64_t bytes) override { return apply(bytes, true); }

 private:
  IoResult<> apply(std::uint64_t bytes, bool account);

  const std::shared_ptr<Core> core_;
  const fixed_relay::Permit permit_;
  const Deadline deadline_;
};

}  // namespace korvane::sync
