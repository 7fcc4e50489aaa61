#include "node/bootstrap/testing/source_server.hpp"

#include <list>

#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/values/testing/results.hpp"
#include "node/identity/testing/known_identities.hpp"
#include "node/mesh/discovery/introductions.hpp"
#include "node/peers/exchanges/upload_exchange.hpp"

namespace korvane::bootstrap {

using namespace std::chrono_literals;

namespace {

std::shared_ptr<const identity::NativeIdentity> keys(const ledger::Genesis& genesis,
                                                     std::uint8_t number) {
  return std::make_shared<const identity::NativeIdentity>(
      identity::test_identity(number, genesis.peer_binding()));
}

std::unique_ptr<mesh::Connector> make_connector(const ledger::Genesis& genesis,
                                                const SourceServer::Setup& setup) {
  peers::PeerChain chain;
  chain.binding = genesis.peer_binding();
  chain.chain_id = genesis.rules().network_id;
  chain.proof_profile = proofs::protocol_profile_fingerprint();
  chain.bodies = peers::BodyCodec::for_blocks(genesis.body_policy());
  std::vector<identity::ExpectedPeer> pinned;
  for (const auto& seed : setup.seeds) pinned.push_back(seed.expected);
  return mesh::Connector::create({.chain = std::move(chain),
                                  .identity = keys(genesis, setup.number),
                                  .role = setup.role,
                                  .pinned_peers = std::move(pinned),
                                  .budgets = Budget(std::uint64_t{1} << 30),
                                  .pinned_routes = {}});
}

}  // namespace

identity::ExpectedPeer SourceServer::peer(const ledger::Genesis& genesis, std::uint8_t number) {
  const identity::PeerBinding binding = genesis.peer_binding();
  const auto descriptor = must(keys(genesis, number)->descriptor());
  const auto pin = must(identity::PeerPin::from_trusted_descriptor(descriptor, binding));
  return identity::ExpectedPeer::from_pinned_descriptor(binding, descriptor, pin).value();
}

SourceServer::SourceServer(const ledger::Genesis& genesis, const Setup& setup,
                           std::unique_ptr<OfferedChain> chain)
    : way_(setup.way),
      chain_(std::move(chain)),
      descriptor_(must(keys(genesis, setup.number)->descriptor())),
      connector_(make_connector(genesis, setup)),
      listener_(must(system::Listener::bind_tcp(setup.address))) {
  if (!setup.mesh_directory.empty()) {
    discovery_ = must(mesh::Discovery::open(
        {.directory = setup.mesh_directory, .seeds = setup.seeds, .advertise = setup.address},
        keys(genesis, setup.number), clock_));
    threads_.emplace_back([this] { discover(); });
  }
  threads_.emplace_back([this] { run(); });
}

SourceServer::~SourceServer() { stop_.cancel(); }

std::size_t SourceServer::reached() {
  return discovery_ ? must(discovery_->candidates({}, 100)).size() : 0;
}

void SourceServer::run() {
  std::list<std::jthread> sessions;
  while (!stop_.is_cancelled()) {
    auto socket = listener_.accept(Deadline(1s, stop_));
    if (!socket) continue;
    sessions.emplace_back(
        [this, stream = *std::move(socket)]() mutable { answer(std::move(stream)); });
  }
}

void SourceServer::answer(system::Stream socket) {
  const auto from = socket.peer_address();
  auto accepted = connector_->accept_routed(std::move(socket), std::chrono::steady_clock::now(),
                                            mesh::AcceptMode::both, stop_);
  if (!from || !accepted) return;
  if (accepted->route == mesh::Route::introduction) {
    if (discovery_) {
      std::ignore = discovery_->introduce(accepted->peer, from->ip, *connector_, stop_);
    }
  } else if (accepted->route == mesh::Route::probe) {
    std::ignore = mesh::respond_probe(accepted->peer);
  } else {
    ++connections_;
    if (way_ == SourceWay::busy) peers::bind_mesh_uploads(accepted->peer, uploads_, stop_);
    serve_source(accepted->peer, chain_, way_, stop_);
  }
}

void SourceServer::discover() {
  while (!stop_.is_cancelled()) {
    std::ignore = discovery_->maintenance();
    if (const auto query = discovery_->next_query({}); query && *query) {
      std::ignore = discovery_->query(**query, *connector_, stop_);
    }
    std::this_thread::sleep_for(200ms);
  }
}

}  // namespace korvane::bootstrap
