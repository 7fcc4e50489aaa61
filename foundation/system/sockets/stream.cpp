#include "foundation/system/sockets/stream.hpp"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

#include "foundation/system/sockets/raw_address.hpp"
#include "foundation/system/sockets/socket_path.hpp"

namespace korvane::system {

namespace {

using namespace std::chrono_literals;

bool would_block(int number) { return number == EAGAIN || number == EINTR; }

IoResult<Stream> connect(int family, const RawAddress& address, const Deadline& deadline) {
  KORVANE_TRY(deadline.check());
  Descriptor socket(::socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!socket) return system_fail();
  while (::connect(socket.number(), address.get(), address.length) != 0) {
    if (errno == EINPROGRESS || errno == EINTR) {
      KORVANE_TRY(wait_until(Ready::to_write, socket.number(), deadline));
      int error = 0;
      socklen_t size = sizeof error;
      if (getsockopt(socket.number(), SOL_SOCKET, SO_ERROR, &error, &size) != 0)
        return system_fail();
      if (error != 0) return system_fail(error);
      break;
    }
    // If the queue of a local socket is full, the call fails at once. The system offers no way to
    // wait, so this tries again every 5 ms.
    if (errno != EAGAIN) return system_fail();
    KORVANE_TRY(deadline.check());
    poll(nullptr, 0, 5);
  }
  return Stream::adopt(std::move(socket));
}

template <class Ask>
IoResult<SocketAddress> ask_address(Ask ask, int descriptor) {
  RawAddress raw;
  if (ask(descriptor, raw.get(), &raw.length) != 0) return system_fail();
  return raw.address();
}

}  // namespace

IoResult<> wait_until(Ready ready, int descriptor, const Deadline& deadline) {
  for (;;) {
    KORVANE_TRY(deadline.check());
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(
        deadline.remaining_at(std::chrono::steady_clock::now()));
    pollfd wanted{descriptor, static_cast<short>(ready == Ready::to_read ? POLLIN : POLLOUT), 0};
    const int count = poll(&wanted, 1, static_cast<int>(std::min(left, 20ms).count()));
    if (count > 0) return {};
    if (count < 0 && errno != EINTR) return system_fail();
  }
}

IoResult<Stream> Stream::adopt(Descriptor descriptor) {
  const int flags = fcntl(descriptor.number(), F_GETFL);
  if (flags < 0 || fcntl(descriptor.number(), F_SETFL, flags | O_NONBLOCK) != 0)
    return system_fail();
  return Stream(std::move(descriptor));
}

IoResult<std::size_t> Stream::read_some(std::span<std::uint8_t> out,
                                        const Deadline& deadline) const {
  KORVANE_REQUIRE(!out.empty(), "reading into nothing looks like the end of a stream");
  for (;;) {
    KORVANE_TRY(deadline.check());
    const auto count = ::read(descriptor(), out.data(), out.size());
    if (count >= 0) return static_cast<std::size_t>(count);
    if (!would_block(errno)) return system_fail();
    KORVANE_TRY(wait_until(Ready::to_read, descriptor(), deadline));
  }
}

Stream::Input Stream::input() const {
  std::uint8_t first = 0;
  const auto count = recv(descriptor(), &first, 1, MSG_PEEK | MSG_DONTWAIT);
  if (count > 0) return Input::some;
  return count < 0 && would_block(errno) ? Input::none : Input::end;
}

IoResult<> Stream::read_exactly(std::span<std::uint8_t> out, const Deadline& deadline) const {
  while (!out.empty()) {
    const auto count = KORVANE_TRY(read_some(out, deadline));
    if (count == 0) return io_fail(IoError::Kind::end_of_stream, "unexpected end of file");
    out = out.subspan(count);
  }
  return {};
}

IoResult<> Stream::write(ByteView bytes, const Deadline& deadline) const {
  while (!bytes.empty()) {
    KORVANE_TRY(deadline.check());
    // Without the flag, writing to a connection that the other side has closed would end the
    // program by a signal.
    auto count = send(descriptor(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    // The descriptor is a pipe, for which `send` does not work.
    if (count < 0 && errno == ENOTSOCK) count = ::write(descriptor(), bytes.data(), bytes.size());
    if (count >= 0) {
      bytes = bytes.subspan(static_cast<std::size_t>(count));
    } else if (would_block(errno)) {
      KORVANE_TRY(wait_until(Ready::to_write, descriptor(), deadline));
    } else {
      return system_fail();
    }
  }
  return {};
}

IoResult<> Stream::finish_writing() const {
  if (shutdown(descriptor(), SHUT_WR) != 0) return system_fail();
  return {};
}

IoResult<SocketAddress> Stream::local_address() const {
  return ask_address(getsockname, descriptor());
}
IoResult<SocketAddress> Stream::peer_address() const {
  return ask_address(getpeername, descriptor());
}

IoResult<Stream> connect_tcp(const SocketAddress& address, const Deadline& deadline) {
  const int family = address.ip.family == IpAddress::Family::v4 ? AF_INET : AF_INET6;
  return connect(family, RawAddress(address), deadline);
}

IoResult<Stream> connect_local(const std::string& path, const Deadline& deadline) {
  KORVANE_TRY(validate_socket_path(path));
  return connect(AF_UNIX, RawAddress(path), deadline);
}

}  // namespace korvane::system
