#include "tests/harness/intruder.hpp"

#include <thread>

#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/system/machine/entropy.hpp"
#include "node/peers/exchanges/body_exchange.hpp"
#include "node/peers/exchanges/header_exchange.hpp"
#include "node/peers/exchanges/lane_exchange.hpp"

namespace korvane::harness {

using namespace std::chrono_literals;
using peers::Peer;
using peers::Reply;

Result<std::unique_ptr<Intruder>> Intruder::start(const ledger::Genesis& genesis,
                                                  const NodeProcess& victim,
                                                  const system::SocketAddress& address, Way way,
                                                  const ledger::Header& next) {
  auto intruder = KORVANE_TRY(create(genesis, victim, address, way, next));
  KORVANE_TRY(intruder->begin());
  return intruder;
}

Result<std::unique_ptr<Intruder>> Intruder::start(const ledger::Genesis& genesis,
                                                  const NodeProcess& victim,
                                                  const system::SocketAddress& address, Cheat cheat,
                                                  std::function<void()> first, bool renames) {
  auto intruder = KORVANE_TRY(create(genesis, victim, address, Way::own, {}));
  intruder->cheat_ = std::move(cheat);
  intruder->first_ = std::move(first);
  intruder->renames_ = renames;
  KORVANE_TRY(intruder->begin());
  return intruder;
}

Result<> Intruder::begin() {
  thread_ = KORVANE_TRY(start_thread("intruder", 0, [this] { run(); }));
  return {};
}

Result<std::unique_ptr<Intruder>> Intruder::create(const ledger::Genesis& genesis,
                                                   const NodeProcess& victim,
                                                   const system::SocketAddress& address, Way way,
                                                   const ledger::Header& next) {
  const auto binding = genesis.peer_binding();
  const auto peer = KORVANE_TRY(victim.expected_peer(binding));
  peers::PeerChain chain;
  chain.binding = binding;
  chain.chain_id = genesis.rules().network_id;
  chain.proof_profile = proofs::protocol_profile_fingerprint();
  chain.bodies = peers::BodyCodec::for_blocks(genesis.body_policy());
  const Connectors connectors = [=]() -> std::unique_ptr<const mesh::Connector> {
    std::array<std::uint8_t, 32> first{}, second{};
    if (!system::fill_random(first) || !system::fill_random(second)) return nullptr;
    return mesh::Connector::create(
        {.chain = chain,
         .identity = std::make_shared<const identity::NativeIdentity>(
             identity::NativeIdentity::from_seeds(binding, first, second)),
         .pinned_peers = {peer},
         .budgets = Budget(std::uint64_t{1} << 30),
         .pinned_routes = {}});
  };
  return std::unique_ptr<Intruder>(new Intruder(connectors, peer, address, way, next));
}

Intruder::~Intruder() { stop_.cancel(); }

void Intruder::run() {
  if (first_) first_();
  auto connector = connectors_();
  while (!stop_.is_cancelled() && connector) {
    auto peer = connector->connect_seed(address_, victim_, stop_);
    if (peer && way_ == Way::silent) {
      ++sessions_;
      std::ignore = peer->receive_before(Deadline(300s, stop_));
      connector = connectors_();
    } else if (peer && peers::probe_lanes(*peer, 1)) {
      ++sessions_;
      std::ignore = cheat_(*peer);
      if (renames_) connector = connectors_();
    }
    std::this_thread::sleep_for(100ms);
  }
}

Reply<> Intruder::cheat(Peer& peer) {
  KORVANE_TRY(peers::send_tip(peer, 2, {next_.height, next_.id().value()}));
  for (;;) {
    const auto request = KORVANE_TRY(peer.receive_request());
    if (std::holds_alternative<peers::RoundDone>(request.content)) return {};
    KORVANE_TRY(answer(peer, request));
  }
}

Reply<> Intruder::answer(Peer& peer, const peers::ReceivedRequest& request) {
  if (std::holds_alternative<peers::HeaderRequest>(request.content) ||
      std::holds_alternative<peers::HeaderByIdRequest>(request.content)) {
    if (way_ == Way::work) ++believed_;
    return peers::send_header(peer, request.id, next_);
  }
  if (!std::holds_alternative<peers::BodyRequest>(request.content)) {
    return std::unexpected(peers::Code::rejected);
  }
  ++believed_;
  const Bytes nonsense(1000, 7);
  const peers::BodyHead head{{next_.height, next_.id().value()}, nonsense.size()};
  KORVANE_TRY(peer.send(request.id, head.encode()));
  const auto chunk = peers::encode_chunk_head(0);
  return peer.send_before(request.id, std::array<ByteView, 2>{chunk, nonsense}, Deadline(10s));
}

Reply<> Intruder::read_slowly(Peer& peer) {
  const auto tip = KORVANE_TRY(peers::fetch_tip(peer, 2));
  const auto question = peers::encode_position(peers::Tag::body_request, tip);
  for (std::uint64_t id = 3; id < 18; ++id) KORVANE_TRY(peer.send(id, question));
  while (!stop_.is_cancelled()) {
    KORVANE_TRY(peer.receive());
    for (int i = 0; i < 50 && !stop_.is_cancelled(); ++i) std::this_thread::sleep_for(100ms);
  }
  return {};
}

}  // namespace korvane::harness
