#pragma once

#include "chain/ledger/snapshots/genesis.hpp"
#include "node/peers/exchanges/peer.hpp"
#include "node/service_files/configuration/configuration.hpp"

namespace korvane::sync {

// Connects with the peers that the operator has pinned, in both directions. Whoever dials first
// says who he is, so that the other side knows whom to expect:
//   0 "PMP2", or from a miner "PMP3"   4 fingerprint of the one who dials   36 a miner's descriptor
class PinnedConnector {
 public:
  // Sessions take what they hold from `budgets`.
  static Result<PinnedConnector> create(const ledger::Genesis& genesis,
                                        std::shared_ptr<const identity::NativeIdentity> identity,
                                        const service_files::Configuration& configuration,
                                        const peers::SessionBudgets& budgets);

  // The flag ends the connection too.
  peers::ChannelResult<peers::Peer> connect(const service_files::Destination& peer,
                                            const Cancellation& cancelled) const;
  // `start` is when the socket was accepted.
  peers::ChannelResult<peers::Peer> accept(system::Stream socket, Instant start,
                                           const Cancellation& cancelled) const;

 private:
  PinnedConnector(peers::NativeTlsAuthenticator authenticator, peers::PeerChain chain,
                  const service_files::Configuration& configuration,
                  const peers::SessionBudgets& budgets);
  peers::ChannelResult<peers::Peer> establish(system::Stream socket,
                                              const identity::ExpectedPeer& expected,
                                              peers::Direction direction, Instant start,
                                              const Cancellation& cancelled) const;

  peers::NativeTlsAuthenticator authenticator_;
  peers::PeerChain chain_;
  std::uint8_t kind_;
  std::map<Id, identity::ExpectedPeer> pinned_;
  peers::SessionBudgets budgets_;
};

}  // namespace korvane::sync
