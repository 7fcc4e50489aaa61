#pragma once

#include "chain/ledger/checkpoints/certificate.hpp"

namespace korvane::chain_store {

class Store;

// A certified checkpoint that this node has checked and published.
class PublishedCheckpoint {
 public:
  virtual ~PublishedCheckpoint() = default;

  virtual const ledger::Certificate& certificate() const = 0;
  virtual std::uint64_t published_at() const = 0;  // seconds since 1970
  // Whether the store still holds it, and its signers are still those in office.
  virtual Result<> check_current(const Store& store) const = 0;
};

}  // namespace korvane::chain_store
