#include "node/sync/sessions/pinned_connector.hpp"

#include "chain/proofs/profile/profile_identity.hpp"

namespace korvane::sync {

using identity::ExpectedPeer;
using peers::AdmissionContext;
using peers::ChannelError;
using peers::ChannelResult;
using peers::Direction;
using peers::Peer;

namespace {

constexpr std::string_view TAG = "PMP2";
constexpr std::string_view MINER_TAG = "PMP3";  // with the descriptor
constexpr std::size_t TAG_BYTES = 4;

constexpr std::uint64_t ATTEMPT_BYTES = 9555;  // of the budget, while two nodes connect

}  // namespace

PinnedConnector::PinnedConnector(peers::NativeTlsAuthenticator authenticator,
                                 peers::PeerChain chain,
                                 const service_files::Configuration& configuration,
                                 const peers::SessionBudgets& budgets)
    : authenticator_(std::move(authenticator)),
      chain_(std::move(chain)),
      kind_(static_cast<std::uint8_t>(configuration.role)),
      budgets_(budgets) {
  for (const service_files::Destination& peer : configuration.destinations) {
    pinned_.emplace(peer.expected.fingerprint(), peer.expected);
  }
}

Result<PinnedConnector> PinnedConnector::create(
    const ledger::Genesis& genesis, std::shared_ptr<const identity::NativeIdentity> identity,
    const service_files::Configuration& configuration, const peers::SessionBudgets& budgets) {
  auto authenticator =
      KORVANE_TRY(or_text(peers::NativeTlsAuthenticator::create(std::move(identity)),
                          "resident connector configuration rejected"));
  peers::PeerChain chain;
  chain.binding = genesis.peer_binding();
  chain.chain_id = genesis.rules().network_id;
  chain.proof_profile = proofs::protocol_profile_fingerprint();
  chain.bodies = peers::BodyCodec::for_blocks(genesis.body_policy());
  return PinnedConnector(std::move(authenticator), std::move(chain), configuration, budgets);
}

ChannelResult<Peer> PinnedConnector::connect(const service_files::Destination& peer,
                                             const Cancellation& cancelled) const {
  const Instant start = std::chrono::steady_clock::now();
  const Deadline deadline(start, AdmissionContext::ATTEMPT, cancelled);
  const auto book =
      KORVANE_TRY(map_error(budgets_.connections.reserve(ATTEMPT_BYTES), peers::budget_error));
  auto socket =
      KORVANE_TRY(map_error(system::connect_tcp(peer.endpoint, deadline), peers::io_error));

  const bool miner = kind_ == static_cast<std::uint8_t>(service_files::Role::miner);
  const identity::Descriptor& own = authenticator_.descriptor();
  Bytes preamble;
  const auto append = [&](ByteView bytes) {
    preamble.insert(preamble.end(), bytes.begin(), bytes.end());
  };
  append(bytes_of(miner ? MINER_TAG : TAG));
  append(own.fingerprint().bytes);
  if (miner) append(own.encoded());
  KORVANE_TRY(map_error(socket.write(preamble, deadline), peers::io_error));
  return establish(std::move(socket), peer.expected, Direction::outbound, start, cancelled);
}

ChannelResult<Peer> PinnedConnector::accept(system::Stream socket, Instant start,
                                            const Cancellation& cancelled) const {
  const Deadline deadline(start, AdmissionContext::ATTEMPT, cancelled);
  const auto book =
      KORVANE_TRY(map_error(budgets_.connections.reserve(ATTEMPT_BYTES), peers::budget_error));
  std::array<std::uint8_t, TAG_BYTES + sizeof(Id)> preamble;
  KORVANE_TRY(map_error(socket.read_exactly(preamble, deadline), peers::io_error));
  const ByteView tag = ByteView(preamble).first<TAG_BYTES>();
  Id fingerprint;
  std::ranges::copy(ByteView(preamble).subspan(TAG_BYTES), fingerprint.bytes.begin());
  const auto expected = pinned_.find(fingerprint);
  if (expected == pinned_.end()) return peers::refuse(ChannelError::rejected);
  if (equal(tag, bytes_of(MINER_TAG))) {
    std::array<std::uint8_t, identity::Descriptor::SIZE> bytes;
    KORVANE_TRY(map_error(socket.read_exactly(bytes, deadline), peers::io_error));
    const auto descriptor = identity::Descriptor::decode(bytes, chain_.binding);
    if (!descriptor || descriptor->fingerprint() != fingerprint) {
      return peers::refuse(ChannelError::rejected);
    }
  } else if (!equal(tag, bytes_of(TAG))) {
    return peers::refuse(ChannelError::rejected);
  }
  return establish(std::move(socket), expected->second, Direction::inbound, start, cancelled);
}

ChannelResult<Peer> PinnedConnector::establish(system::Stream socket, const ExpectedPeer& expected,
                                               Direction direction, Instant start,
                                               const Cancellation& cancelled) const {
  return Peer::establish(std::move(socket), authenticator_,
                         AdmissionContext(expected, direction, start, cancelled), kind_, budgets_,
                         chain_);
}

}  // namespace korvane::sync
