#include "foundation/system/sockets/udp.hpp"

#include <sys/socket.h>

#include "foundation/system/sockets/raw_address.hpp"

namespace korvane::system {

namespace {

Descriptor open_socket(const SocketAddress& address) {
  const int family = address.ip.family == IpAddress::Family::v4 ? AF_INET : AF_INET6;
  return Descriptor(::socket(family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

}  // namespace

IoResult<UdpSocket> UdpSocket::bind(const SocketAddress& address) {
  const RawAddress raw(address);
  Descriptor socket = open_socket(address);
  if (!socket || ::bind(socket.number(), raw.get(), raw.length) != 0) return system_fail();
  return UdpSocket(std::move(socket));
}

IoResult<UdpSocket> UdpSocket::connect(const SocketAddress& address) {
  const RawAddress raw(address);
  Descriptor socket = open_socket(address);
  if (!socket || ::connect(socket.number(), raw.get(), raw.length) != 0) return system_fail();
  return UdpSocket(std::move(socket));
}

IoResult<> UdpSocket::send_to(const SocketAddress& address, ByteView datagram,
                              const Deadline& deadline) const {
  const RawAddress raw(address);
  for (;;) {
    KORVANE_TRY(deadline.check());
    if (sendto(descriptor(), datagram.data(), datagram.size(), 0, raw.get(), raw.length) >= 0)
      return {};
    if (errno != EAGAIN && errno != EINTR) return system_fail();
    KORVANE_TRY(wait_until(Ready::to_write, descriptor(), deadline));
  }
}

IoResult<UdpSocket::Received> UdpSocket::receive(std::span<std::uint8_t> out,
                                                 const Deadline& deadline) const {
  for (;;) {
    KORVANE_TRY(wait_until(Ready::to_read, descriptor(), deadline));
    RawAddress from;
    const auto count = recvfrom(descriptor(), out.data(), out.size(), 0, from.get(), &from.length);
    if (count >= 0) return Received{static_cast<std::size_t>(count), from.address()};
    if (errno != EAGAIN && errno != EINTR) return system_fail();
  }
}

IoResult<SocketAddress> UdpSocket::local_address() const {
  RawAddress raw;
  if (getsockname(descriptor(), raw.get(), &raw.length) != 0) return system_fail();
  return raw.address();
}

}  // namespace korvane::system
