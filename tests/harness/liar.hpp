#pragma once

#include "chain/ledger/blocks/body.hpp"
#include "foundation/concurrency/threads/guarded.hpp"
#include "foundation/concurrency/threads/threads.hpp"
#include "node/mesh/discovery/connector.hpp"
#include "tests/harness/node_process.hpp"

namespace korvane::harness {

// A stranger in this process who dials a node, opens both lanes, and cheats as soon as he has a
// block to deliver.
class Liar {
 public:
  enum class Way {
    corrupt,  // one bit of each piece is wrong
    offer,    // offers the body and never sends it
  };

  // `folder` holds his keys. All that he is given outlives him.
  static Result<std::unique_ptr<Liar>> start(const NodeProcess& folder, const NodeProcess& victim,
                                             const system::SocketAddress& address, Way way);
  ~Liar();

  // From now on he has this block, and says so.
  void know(const ledger::Header& header, std::shared_ptr<const ledger::Body> body);
  // Whether the node still talks to him.
  bool admitted() const;

 private:
  struct Block {
    ledger::Header header;
    std::shared_ptr<const ledger::Body> body;
  };

  Liar(std::unique_ptr<const mesh::Connector> connector, const identity::ExpectedPeer& victim,
       const system::SocketAddress& address, Way way)
      : connector_(std::move(connector)), victim_(victim), address_(address), way_(way) {}
  std::optional<Block> block();
  // Each runs until the node hangs up.
  peers::Reply<> session(peers::Peer& peer);
  peers::Reply<> header_lane(peers::Peer& peer);
  peers::Reply<> body_lane(peers::Peer& peer);
  peers::Reply<> own_turn(peers::Peer& peer, std::uint64_t id);
  peers::Reply<> answer(peers::Peer& peer, const peers::ReceivedRequest& request);
  Result<> run(peers::Reply<> (Liar::*talk)(peers::Peer&));

  const std::unique_ptr<const mesh::Connector> connector_;
  const identity::ExpectedPeer victim_;
  const system::SocketAddress address_;
  const Way way_;
  const Cancellation stop_;
  Guarded<std::optional<Block>> block_;
  std::vector<Thread> threads_;
};

}  // namespace korvane::harness
