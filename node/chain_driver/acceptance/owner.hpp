#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "foundation/concurrency/threads/guarded.hpp"
#include "node/chain_store/store/records.hpp"
#include "node/peers/exchanges/body_exchange.hpp"

namespace korvane::chain_driver {

using peers::BlockPosition;

// A stored block. It stays readable after the owner lock is released, for as long as this lives.
class StoredBody {
 public:
  explicit StoredBody(chain_store::StoredBlock block)
      : block_(std::make_unique<const chain_store::StoredBlock>(std::move(block))) {}

  const ledger::Header& header() const { return block_->header; }
  ByteView bytes() const { return block_->body.bytes(); }

 private:
  std::unique_ptr<const chain_store::StoredBlock> block_;
};

// The chain as peers see it. Whoever calls it holds the owner lock, and releases it before he talks
// to anybody.
class Owner {
 public:
  virtual ~Owner() = default;

  // The newest block.
  virtual Result<BlockPosition> tip() = 0;
  // Nothing for height 0 and above the tip.
  virtual Result<std::optional<ledger::Header>> header(std::uint64_t height) = 0;
  // Nothing if it is not kept any more.
  virtual Result<std::optional<StoredBody>> body(std::uint64_t height) = 0;

  // The right to fetch the next block's body. Nothing: it is not wanted now. An error: the header
  // cannot be that of the next block.
  virtual Result<std::optional<peers::body_ownership::Authorization>> authorize_body(
      const ledger::Header& header, const identity::PeerBinding& binding, Instant deadline) = 0;
  // Checks, executes and stores the next block.
  virtual Result<> accept_received(const ledger::Header& header, peers::FetchedBody body) = 0;
};

// Whether the chain has this very block.
Result<bool> canonical_contains(Owner& owner, const ledger::Header& header);

// Runs short work with the owner while nobody else has it; "owner lock poisoned" once a holder has
// failed. For sessions, which need not know whose lock it is.
using WithOwner = std::function<Result<>(const std::function<Result<>(Owner&)>& work)>;
template <class T>
WithOwner with_owner(Guarded<T>& owner) {
  return [&owner](const std::function<Result<>(Owner&)>& work) -> Result<> {
    const auto lock = KORVANE_TRY(owner.lock("owner lock poisoned"));
    return work(*lock);
  };
}

}  // namespace korvane::chain_driver
