#include "node/peers/channel/native_tls_authenticator.hpp"

#include <utility>

#include "foundation/concurrency/time/clock.hpp"
#include "node/peers/channel/certificate.hpp"
#include "node/peers/channel/identity_exchange.hpp"
#include "node/peers/channel/tls_connection.hpp"

namespace korvane::peers {

struct NativeTlsAuthenticator::State {
  std::shared_ptr<const identity::NativeIdentity> identity;
  identity::Descriptor descriptor;
  TlsSettings settings;
};

NativeTlsAuthenticator::NativeTlsAuthenticator(std::unique_ptr<const State> state)
    : state_(std::move(state)) {}
NativeTlsAuthenticator::NativeTlsAuthenticator(NativeTlsAuthenticator&&) noexcept = default;
NativeTlsAuthenticator& NativeTlsAuthenticator::operator=(NativeTlsAuthenticator&&) noexcept =
    default;
NativeTlsAuthenticator::~NativeTlsAuthenticator() = default;

identity::IdentityResult<NativeTlsAuthenticator> NativeTlsAuthenticator::create(
    std::shared_ptr<const identity::NativeIdentity> identity) {
  const auto descriptor = KORVANE_TRY(identity->descriptor());
  TlsSettings settings(*identity);
  return NativeTlsAuthenticator(
      std::make_unique<const State>(std::move(identity), descriptor, std::move(settings)));
}

const identity::NativeIdentity& NativeTlsAuthenticator::identity() const {
  return *state_->identity;
}
const identity::Descriptor& NativeTlsAuthenticator::descriptor() const {
  return state_->descriptor;
}

ChannelResult<Authenticated> NativeTlsAuthenticator::authenticate(
    system::Stream socket, const AdmissionContext& admission) const {
  const auto& [identity, own, settings] = *state_;
  const auto& expected = admission.expected();
  KORVANE_TRY(admission.check());
  if (!own.verify(admission.binding()) || own.fingerprint() == expected.fingerprint()) {
    return refuse(ChannelError::rejected);
  }
  const auto certificate = make_certificate(identity->ed25519_key(), SystemClock().unix_seconds());
  if (!certificate) return refuse(ChannelError::rejected);

  auto connection = KORVANE_TRY(map_error(
      TlsConnection::open(std::move(socket), settings,
                          {admission.inbound(), *certificate, expected.descriptor().ed25519_key(),
                           admission.deadline().cancellation()}),
      io_error));
  for (bool done = false; !done;) {
    KORVANE_TRY(admission.check());
    const auto progress = connection->handshake_slice();
    if (!progress) {
      const ChannelError error = io_error(progress.error());
      return refuse(connection->no_common_protocol() ? ChannelError::negotiation : error);
    }
    done = *progress;
  }
  auto negotiated = connection->negotiated();
  if (!negotiated) return refuse(ChannelError::negotiation);
  const auto exported =
      connection->export_key("EXPORTER-PELMIRA-native-dual-auth-v1", admission.binding());
  if (!exported) return refuse(ChannelError::rejected);
  connection->meter().allow_identities();

  NativeTlsChannel channel(std::move(connection), *std::move(negotiated));
  TimedChannel wire(channel, admission.deadline());
  const auto peer = KORVANE_TRY(IdentityExchange(wire, *identity, own, admission, *exported).run());
  KORVANE_TRY(admission.check());
  return Authenticated{std::move(channel), peer};
}

}  // namespace korvane::peers
