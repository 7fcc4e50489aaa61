#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <optional>

#include "node/sync/header_hub/hub.hpp"
#include "node/sync/rounds/round_error.hpp"

namespace korvane::sync {

// What rounds need beside the peer.
struct RoundContext {
  chain_driver::WithOwner with_owner;
  chain_driver::TryOwner try_owner;  // the same one, for payments
  peers::body_ownership::Registry bodies;
  std::shared_ptr<Hub> headers;  // null: no other connection can bring a body
  // A mesh peer has sent what he could know to be false.
  std::function<void(const Id& peer)> penalise = [](const Id&) {};
  // Whether a node is connected that serves many others.
  std::function<bool()> has_service_peer = [] { return false; };
};

// Questions of one session are numbered; each side has its own numbers.
class RequestIds {
 public:
  RequestIds() = default;
  explicit RequestIds(std::uint64_t last) : last_(last) {}

  // The last one of `count` numbers.
  RoundResult<std::uint64_t> next(std::uint64_t count = 1) {
    if (last_ > std::numeric_limits<std::uint64_t>::max() - count) {
      return round_fail(RoundError::Kind::request_limit);
    }
    return last_ += count;
  }

 private:
  std::uint64_t last_ = 0;
};

// A session as its rounds see it, with what one remembers for the next.
struct Conversation {
  peers::Peer peer;
  const RoundContext& node;
  RequestIds ids;

  // Where our chain and the peer's were found to differ: both newest blocks.
  struct Divergence {
    BlockPosition ours, theirs;

    bool operator==(const Divergence&) const = default;
  };
  std::optional<Divergence> divergence;
  // The block of the peer's branch up to which its headers are being fetched. Newer ones come
  // often: whoever began anew with each would never arrive.
  std::optional<BlockPosition> fork_target;

  bool chosen = false;                                 // by this node, and noted as such
  std::optional<BlockPosition> certified_target = {};  // the same for a branch that signers certify

  bool mesh() const { return peer.settings.mesh_version.has_value(); }
  void penalise() const {
    if (mesh()) node.penalise(peer.fingerprint());
  }
};

}  // namespace korvane::sync
