#pragma once

#include "node/bootstrap/offers/manifest.hpp"
#include "node/chain_driver/acceptance/offer_book.hpp"
#include "node/chain_store/store/published_checkpoint.hpp"

namespace korvane::bootstrap {

// An offer of this node. It promises only what the node has: the receipts up to the checkpoint, the
// bodies from there to the head, and the snapshot.
class Provider final : public chain_driver::Offer {
 public:
  // `at_authorization`: the head is the block at which the checkpoint was signed, which is the same
  // for all nodes, and not this node's newest one.
  static Result<std::shared_ptr<const Provider>> capture(
      const chain_store::Store& store, const chain_store::PublishedCheckpoint& checkpoint,
      const Budget& budget, bool at_authorization);

  const Id& binding() const { return manifest_.binding; }
  // The blocks whose bodies the offer promises.
  chain_driver::HeightRange bodies() const {
    return {manifest_.checkpoint_height() + 1, manifest_.head_height};
  }

  const ledger::Certificate& certificate() const override {
    return manifest_.checkpoint.certificate;
  }
  ByteView manifest() const override { return encoded_; }
  std::uint64_t snapshot_size() const override { return snapshot_.size; }
  const Id& snapshot_digest() const override { return snapshot_.digest; }
  Result<Bytes> read_snapshot(std::uint64_t offset, std::uint64_t length) const override;
  Result<> check_current(const chain_store::Store& store) const override;

 private:
  Provider() = default;

  bool at_authorization_ = false;
  Manifest manifest_;
  Bytes encoded_;
  chain_store::PublishedSnapshot snapshot_;
  Budget::Reservation reservation_;
};

}  // namespace korvane::bootstrap
