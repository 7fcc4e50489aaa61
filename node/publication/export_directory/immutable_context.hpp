#pragma once

#include "chain/ledger/snapshots/genesis.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::publication {

// Binds files and keys permanently to one chain. In files, the 96 bytes are in this order.
struct ImmutableContext {
  Id network_id;
  Id genesis_id;
  Id rules_digest;

  static ImmutableContext of(const ledger::Genesis& genesis) {
    return {genesis.rules().network_id, genesis.genesis_id(), genesis.rules_digest()};
  }
  Bytes encode() const {
    return std::move(ByteWriter(96).bytes(network_id).bytes(genesis_id).bytes(rules_digest)).take();
  }

  bool operator==(const ImmutableContext&) const = default;
};

}  // namespace korvane::publication
