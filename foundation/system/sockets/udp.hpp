#pragma once

#include <cstdint>
#include <span>

#include "foundation/system/sockets/stream.hpp"

namespace korvane::system {

class UdpSocket {
 public:
  struct Received {
    std::size_t size = 0;
    SocketAddress from;
  };

  static IoResult<UdpSocket> bind(const SocketAddress& address);
  // Hears only this address, and when nobody listens there.
  static IoResult<UdpSocket> connect(const SocketAddress& address);

  IoResult<> send_to(const SocketAddress& address, ByteView datagram,
                     const Deadline& deadline) const;
  // What does not fit into `out` is lost: give one byte more than a datagram may have.
  IoResult<Received> receive(std::span<std::uint8_t> out, const Deadline& deadline) const;

  IoResult<SocketAddress> local_address() const;
  int descriptor() const { return descriptor_.number(); }

 private:
  explicit UdpSocket(Descriptor descriptor) : descriptor_(std::move(descriptor)) {}

  Descriptor descriptor_;
};

}  // namespace korvane::system
