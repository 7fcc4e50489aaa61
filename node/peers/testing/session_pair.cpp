#include "node/peers/testing/session_pair.hpp"

#include <thread>

#include "foundation/system/sockets/listener.hpp"

namespace korvane::peers {

using identity::ExpectedPeer;

std::pair<system::Stream, system::Stream> socket_pair() {
  const Deadline deadline(std::chrono::seconds(10));
  const auto listener =
      system::Listener::bind_tcp({system::IpAddress::v4(127, 0, 0, 1), 0}).value();
  auto client = system::connect_tcp(listener.local_address().value(), deadline).value();
  auto server = listener.accept(deadline).value();
  return {std::move(client), std::move(server)};
}

NativeTlsAuthenticator test_node(std::uint8_t number, const identity::PeerBinding& binding) {
  return NativeTlsAuthenticator::create(std::make_shared<const identity::NativeIdentity>(
                                            identity::test_identity(number, binding)))
      .value();
}

ExpectedPeer pinned(const identity::Descriptor& peer) {
  const auto pin = identity::PeerPin::from_trusted_descriptor(peer, peer.binding()).value();
  return ExpectedPeer::from_pinned_descriptor(peer.binding(), peer, pin).value();
}

Attempt Meeting::connect() const {
  auto sockets = socket_pair();
  const Instant start = std::chrono::steady_clock::now();
  std::optional<ChannelResult<Session>> accepted;
  std::thread other([&] {
    accepted = establish_socket(std::move(sockets.second), server,
                                {server_expects, Direction::inbound, start}, 2, server_budget);
  });
  auto dialled = establish_socket(std::move(sockets.first), client,
                                  {client_expects, Direction::outbound, start, client_cancellation},
                                  1, client_budget);
  other.join();
  return {std::move(dialled), *std::move(accepted)};
}

std::pair<Session, Session> session_pair(const Budget& client_budget, const Budget& server_budget) {
  const auto client = test_node(1);
  const auto server = test_node(2);
  Meeting meeting{client, server};
  meeting.client_budget = client_budget;
  meeting.server_budget = server_budget;
  auto [dialled, accepted] = meeting.connect();
  return {std::move(dialled).value(), std::move(accepted).value()};
}

}  // namespace korvane::peers
