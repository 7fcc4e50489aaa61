#pragma once

#include <array>

#include "foundation/crypto/hashing/sha2.hpp"
#include "node/peers/channel/admission.hpp"
#include "node/peers/channel/timed.hpp"

// For the sources of this folder.
namespace korvane::peers {

// What both nodes say before they trust each other; native_tls_authenticator.hpp shows the
// messages.
class IdentityExchange {
 public:
  // The `exported` secret belongs to the connection behind `wire`. All must outlive this.
  IdentityExchange(Timed& wire, const identity::NativeIdentity& identity,
                   const identity::Descriptor& own, const AdmissionContext& admission,
                   const SecretArray<32>& exported);

  // The descriptor that the peer has sent and proved.
  ChannelResult<identity::Descriptor> run();

 private:
  static constexpr std::size_t HELLO_SIZE = 73 + identity::Descriptor::SIZE;

  // The side that a tag belongs to sends, the other one receives and checks.
  bool mine(std::uint8_t tag) const { return (tag % 2 == 1) == client_; }
  ChannelResult<> send(std::uint8_t tag, ByteView body);
  ChannelResult<> receive(std::uint8_t tag, std::span<std::uint8_t> body);
  void remember(std::uint8_t tag, ByteView body);

  ChannelResult<> send_hello(std::uint8_t tag);
  ChannelResult<identity::Descriptor> receive_hello(std::uint8_t tag);
  ChannelResult<> prove(std::uint8_t tag, const identity::Descriptor& peer);
  ChannelResult<> confirm(std::uint8_t tag);

  Timed& wire_;
  const identity::NativeIdentity& identity_;
  const identity::Descriptor& own_;
  const AdmissionContext& admission_;
  const bool client_;
  std::array<Id, 2> fingerprints_;  // of client and server
  Id nonce_;
  crypto::Sha256 transcript_;
};

}  // namespace korvane::peers
