#pragma once

#include <memory>

#include "foundation/concurrency/time/instant.hpp"
#include "node/chain_store/retention/maintenance.hpp"
#include "node/peers/messages/bootstrap_messages.hpp"

namespace korvane::chain_driver {

using chain_store::retention::HeightRange;

// A signed checkpoint as this node offers it to nodes that have no chain.
class Offer {
 public:
  virtual ~Offer() = default;

  virtual const ledger::Certificate& certificate() const = 0;
  virtual ByteView manifest() const = 0;
  // Of the state at the checkpoint. It can be much longer than fits into memory.
  virtual std::uint64_t snapshot_size() const = 0;
  virtual const Id& snapshot_digest() const = 0;
  virtual Result<Bytes> read_snapshot(std::uint64_t offset, std::uint64_t length) const = 0;
  // Whether the chain still holds all that it promises.
  virtual Result<> check_current(const chain_store::Store& store) const = 0;
};

// The offers of a node, and who is downloading one. Used under the owner lock.
class OfferBook {
 public:
  virtual ~OfferBook() = default;

  // Whether this node takes part in the open mesh. Then it offers what all such nodes offer, so
  // that one can download from many at once; only in ranges; and only while it is in step with
  // them.
  virtual bool in_open_mesh() const = 0;
  virtual void set_in_step(bool in_step) = 0;
  // Whether this node serves others now.
  virtual bool serving() const = 0;
  // Forgets what has run out or does not fit the chain any more. Gives the heights whose blocks
  // somebody may still ask for.
  virtual std::vector<HeightRange> reconcile(const chain_store::Store& store, Instant now) = 0;

  // The newest one, or nothing.
  virtual std::shared_ptr<const Offer> current() const = 0;
  // Makes an offer of a checkpoint whose receipts are all there.
  virtual Result<> prepare(const chain_store::Store& store,
                           const chain_store::PublishedCheckpoint& checkpoint,
                           const Budget& budget) = 0;

  // The offer that this peer may have, or has.
  virtual std::shared_ptr<const Offer> manifest_for(
      const Id& peer, const peers::bootstrap::ManifestRequest& request) = 0;
  virtual std::shared_ptr<const Offer> leased_to(const Id& peer, const Id& offer_id) = 0;
  // Whether the peer may have so many bytes more.
  virtual bool charge_chunk(const Id& peer, const Id& offer_id, std::uint64_t bytes) = 0;

  // Offers that are gone. Destroy them after the lock: the last one to hold a large file gives its
  // space back.
  virtual std::vector<std::shared_ptr<const Offer>> take_discarded() = 0;
};

}  // namespace korvane::chain_driver
