#include "node/mesh/testing/mesh_node.hpp"

#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/values/testing/results.hpp"
#include "node/identity/testing/known_identities.hpp"
#include "node/mesh/discovery/introductions.hpp"
#include "node/peers/testing/known_bodies.hpp"

namespace korvane::mesh {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t NEIGHBOURS = 8;

}  // namespace

peers::PeerChain chain_without_blocks() {
  peers::PeerChain chain;
  chain.binding = identity::test_binding();
  chain.chain_id.bytes.fill(7);
  chain.proof_profile = proofs::protocol_profile_fingerprint();
  chain.bodies = peers::any_bytes();
  return chain;
}

system::SocketAddress MeshNode::address_of(std::uint8_t number) {
  return {system::IpAddress::v4(50, number, 0, 1), 9000};
}

service_files::Destination MeshNode::as_seed(std::uint8_t number) {
  const auto descriptor = must(identity::test_identity(number).descriptor());
  const auto& binding = descriptor.binding();
  const auto pin = must(identity::PeerPin::from_trusted_descriptor(descriptor, binding));
  return {address_of(number), true, false,
          identity::ExpectedPeer::from_pinned_descriptor(binding, descriptor, pin).value(), true};
}

MeshNode::MeshNode(Internet& internet, const Clock& clock, const Settings& settings)
    : internet_(internet),
      address_(address_of(settings.number)),
      listener_(must(system::Listener::bind_tcp({system::IpAddress::v4(127, 0, 0, 1), 0}))) {
  const auto identity =
      std::make_shared<const identity::NativeIdentity>(identity::test_identity(settings.number));
  connector_ = Connector::create({.chain = chain_without_blocks(),
                                  .identity = identity,
                                  .role = settings.role,
                                  .pinned_peers = {},
                                  .budgets = Budget(256 << 20),
                                  .pinned_routes = {},
                                  .open = internet.from(address_.ip)});
  discovery_ =
      must(Discovery::open({settings.directory, settings.seeds, address_}, identity, clock));
  internet.join(address_, must(listener_.local_address()));
  server_ = std::thread([this] { serve(); });
}

MeshNode::~MeshNode() {
  internet_.leave(address_);
  stop_.cancel();
  server_.join();
}

void MeshNode::serve() {
  std::list<std::thread> answers;
  while (!stop_.is_cancelled()) {
    auto socket = listener_.accept(Deadline(1s, stop_));
    if (!socket) continue;
    answers.emplace_back(
        [this, stream = *std::move(socket)]() mutable { answer(std::move(stream)); });
  }
  for (std::thread& thread : answers) thread.join();
}

void MeshNode::answer(system::Stream socket) {
  const auto from = socket.peer_address();
  auto accepted = connector_->accept_routed(std::move(socket), std::chrono::steady_clock::now(),
                                            AcceptMode::both, stop_);
  if (!from || !accepted) return;
  if (accepted->route == Route::introduction) {
    std::ignore =
        discovery_->introduce(accepted->peer, internet_.origin(*from), *connector_, stop_);
  } else if (accepted->route == Route::probe) {
    std::ignore = respond_probe(accepted->peer);
  }
}

std::set<Id> MeshNode::reached() {
  std::set<Id> peers;
  for (const auto& endpoint : must(discovery_->candidates({}, 1000))) {
    peers.insert(endpoint.descriptor().fingerprint());
  }
  return peers;
}

void MeshNode::discover() {
  must(discovery_->maintenance());
  while (const auto query = must(discovery_->next_query(reached()))) {
    // Ignores failures: a node that does not answer is asked again a minute later.
    std::ignore = discovery_->query(*query, *connector_, stop_);
  }
}

}  // namespace korvane::mesh
