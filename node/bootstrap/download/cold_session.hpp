#pragma once

#include <functional>
#include <memory>

#include "chain/ledger/snapshots/genesis.hpp"
#include "node/bootstrap/download/failure.hpp"
#include "node/sync/rounds/bootstrap_pull.hpp"

namespace korvane::bootstrap {

// What peers see of a node without a chain: it stands at the genesis.
class ColdOwner final : public chain_driver::Owner {
 public:
  explicit ColdOwner(const Id& genesis_id) : genesis_id_(genesis_id) {}

  Result<peers::BlockPosition> tip() override { return peers::BlockPosition{0, genesis_id_}; }
  Result<std::optional<ledger::Header>> header(std::uint64_t) override { return std::nullopt; }
  Result<std::optional<chain_driver::StoredBody>> body(std::uint64_t) override {
    return std::nullopt;
  }
  Result<std::optional<peers::body_ownership::Authorization>> authorize_body(
      const ledger::Header&, const identity::PeerBinding&, Instant) override {
    return std::nullopt;
  }
  Result<> accept_received(const ledger::Header&, peers::FetchedBody,
                           const std::function<void()>&) override {
    return fail("a node without a chain takes no blocks");
  }

 private:
  Id genesis_id_;
};

// A session with one peer. Peers know only whole rounds: both sides ask, then exchange checkpoints,
// policies and payments. So does a node without a chain, with nothing to give.
class ColdSession {
 public:
  ColdSession(peers::Peer peer, const Id& genesis_id)
      : peer_(std::move(peer)), owner_(std::make_unique<Guarded<ColdOwner>>(genesis_id)) {}

  static constexpr std::chrono::seconds ROUND_TIME{180};
  // A peer answers 18 requests in a round, of which one ends it.
  static constexpr std::uint64_t QUESTIONS = 17;

  using Ask = std::function<sync::RoundResult<>(sync::BootstrapPull&)>;
  // `stage` names what `ask` does if that fails. Gives whether the peer wants a new connection.
  Acquired<bool> round(std::string_view stage, const Deadline& deadline, const Ask& ask);
  // With a mesh peer: agrees on whatever both understand.
  peers::Reply<> agree_on_features();

  peers::Peer& peer() { return peer_; }

 private:
  sync::RoundResult<> close_round(const Deadline& deadline);

  peers::Peer peer_;
  std::unique_ptr<Guarded<ColdOwner>> owner_;
  sync::RequestIds ids_;
  std::uint64_t asked_before_ = 0;  // the next round; that counts as part of it
  std::uint64_t rounds_ = 0;
};

}  // namespace korvane::bootstrap
