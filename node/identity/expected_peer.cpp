#include "node/identity/expected_peer.hpp"

namespace korvane::identity {

std::optional<ExpectedPeer> ExpectedPeer::admit(const PeerBinding& binding,
                                                const Descriptor& descriptor, Admission admission) {
  if (!descriptor.verify(binding)) return std::nullopt;
  return ExpectedPeer(binding, descriptor, admission);
}

std::optional<ExpectedPeer> ExpectedPeer::from_pinned_descriptor(const PeerBinding& binding,
                                                                 const Descriptor& descriptor,
                                                                 const PeerPin& pin) {
  if (!pin.verify(descriptor)) return std::nullopt;
  return admit(binding, descriptor, Admission::pinned);
}

std::optional<ExpectedPeer> ExpectedPeer::from_presented_descriptor(const PeerBinding& binding,
                                                                    const Descriptor& descriptor) {
  return admit(binding, descriptor, Admission::inbound_only);
}

std::optional<ExpectedPeer> ExpectedPeer::from_signed_endpoint(const PeerBinding& binding,
                                                               const SignedEndpoint& endpoint) {
  return admit(binding, endpoint.descriptor(), Admission::without_pin);
}

}  // namespace korvane::identity
