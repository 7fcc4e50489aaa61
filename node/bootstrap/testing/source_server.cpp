#include "node/bootstrap/testing/source_server.hpp"

#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/values/testing/results.hpp"
#include "node/identity/testing/known_identities.hpp"

namespace korvane::bootstrap {

using namespace std::chrono_literals;

namespace {

std::unique_ptr<mesh::Connector> make_connector(const ledger::Genesis& genesis,
                                                std::uint8_t number) {
  peers::PeerChain chain;
  chain.binding = genesis.peer_binding();
  chain.chain_id = genesis.rules().network_id;
  chain.proof_profile = proofs::protocol_profile_fingerprint();
  chain.bodies = peers::BodyCodec::for_blocks(genesis.body_policy());
  return mesh::Connector::create({.chain = std::move(chain),
                                  .identity = std::make_shared<const identity::NativeIdentity>(
                                      identity::test_identity(number, genesis.peer_binding())),
                                  .role = service_files::Role::bootstrap,
                                  .pinned_peers = {},
                                  .budgets = Budget(std::uint64_t{1} << 30),
                                  .pinned_routes = {}});
}

}  // namespace

SourceServer::SourceServer(const ledger::Genesis& genesis, std::uint8_t number,
                           std::unique_ptr<OfferedChain> chain, SourceWay way)
    : way_(way),
      chain_(std::move(chain)),
      descriptor_(must(identity::test_identity(number, genesis.peer_binding()).descriptor())),
      connector_(make_connector(genesis, number)),
      listener_(must(system::Listener::bind_tcp({system::IpAddress::v4(127, 0, 0, 1), 0}))),
      thread_([this] { run(); }) {}

SourceServer::~SourceServer() {
  stop_.cancel();
  thread_.join();
}

void SourceServer::run() {
  std::list<std::thread> sessions;
  while (!stop_.cancelled()) {
    auto socket = listener_.accept(Deadline(1s, stop_));
    if (!socket) continue;
    ++connections_;
    sessions.emplace_back([this, stream = *std::move(socket)]() mutable {
      auto accepted = connector_->accept_routed(std::move(stream), std::chrono::steady_clock::now(),
                                                mesh::AcceptMode::both, stop_);
      if (accepted) serve_source(accepted->peer, chain_, way_, stop_);
    });
  }
  for (std::thread& session : sessions) session.join();
}

}  // namespace korvane::bootstrap
