#pragma once

#include <chrono>
#include <utility>

#include "desktop/approval_device/protocol/channel.hpp"
#include "foundation/system/sockets/stream.hpp"

namespace korvane::approval_device {

// How long a peer may take for one frame, however slowly its bytes arrive, and what ends the wait
// early.
struct Patience {
  std::chrono::nanoseconds each_frame;
  Cancellation cancellation;

  Deadline now() const { return Deadline(each_frame, cancellation); }
};

// The channel over a connection. After its first failure it refuses everything.
class Session {
 public:
  // `handshake` is for the handshake alone, `patience` for what follows.
  static SafeResult<Session> connect(system::Stream stream, PendingClient client,
                                     const Deadline& handshake, Patience patience);
  static SafeResult<Session> accept(system::Stream stream, const ReleaserIdentity& identity,
                                    Patience patience);

  const Channel::Handshake& handshake() const { return handshake_; }
  const Id& binding() const { return handshake_.binding; }
  const ReleaserPins& pins() const { return pins_; }  // of the device

  SafeResult<> send(std::uint8_t kind, ByteView plaintext);
  SafeResult<std::pair<std::uint8_t, SecretBytes>> receive_message();
  SafeResult<SecretBytes> receive(std::uint8_t kind);

 private:
  Session(system::Stream stream, const ReleaserPins& pins, Channel channel, Patience patience);

  system::Stream stream_;
  ReleaserPins pins_;
  Channel::Handshake handshake_;
  std::optional<Channel> channel_;  // until the first failure
  Patience patience_;
};

}  // namespace korvane::approval_device
