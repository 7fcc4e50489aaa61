#pragma once

#include "node/chain_driver/acceptance/owner.hpp"

namespace korvane::harness {

// For somebody who talks to nodes and has no chain.
struct NoChain : chain_driver::Owner {
  Result<peers::BlockPosition> tip() override { return peers::BlockPosition(); }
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
    return {};
  }
};

}  // namespace korvane::harness
