#pragma once

#include <optional>
#include <vector>

#include "node/chain_store/branches/snapshots.hpp"
#include "node/chain_store/store/store.hpp"
#include "node/peers/exchanges/checkpoint_exchange.hpp"

namespace korvane::sync {

// What this node makes of a packet about a checkpoint.
enum class CheckpointVerdict : std::uint8_t {
  accepted,
  ignored,    // sound, and of no use
  passed_on,  // a certificate of another branch, of which this node wants no candidate
  rejected,   // no peer of this network sends it
  invalid_signature,
  authorization_pending,  // the block that says who may sign is not known yet
  quorum_conflict,        // two of three have signed another block than ours
  evidence_unavailable,
};

// What the node has to say about checkpoints, and where it takes what others say.
class CheckpointDesk {
 public:
  virtual ~CheckpointDesk() = default;

  // A block whose branch this node should know, if there is one. Each call names the next.
  struct Target {
    peers::BlockPosition block;
    bool certified = false;  // the chain is to go there, whatever the work of that branch
  };
  virtual Result<std::optional<Target>> next_target() = 0;
  // Whether something is open: then the node offers nothing itself.
  virtual Result<bool> unsettled() = 0;

  // These two under the owner lock.

  // Packets for a peer, at most three. `restricted`: for one that takes only some.
  virtual Result<std::vector<Bytes>> outgoing(bool restricted) = 0;
  virtual Result<CheckpointVerdict> observe(
      const chain_store::Store& store,
      const std::optional<chain_store::branches::CheckpointHeaders>& branches,
      const ledger::Incoming& packet) = 0;

  // An accepted packet. Without room for it, it is dropped.
  virtual Result<> enqueue(peers::checkpoint_exchange::OwnedIncoming packet, bool mesh) = 0;
};

}  // namespace korvane::sync
