#include "foundation/system/sockets/raw_address.hpp"

#include <netinet/in.h>
#include <sys/un.h>

#include <cstring>
#include <system_error>

#include "foundation/values/errors/result.hpp"

namespace korvane::system {

RawAddress::RawAddress(const SocketAddress& address) {
  if (address.ip.family == IpAddress::Family::v4) {
    sockaddr_in raw{};
    raw.sin_family = AF_INET;
    raw.sin_port = htons(address.port);
    std::memcpy(&raw.sin_addr, address.ip.bytes.data(), 4);
    std::memcpy(&storage, &raw, length = sizeof raw);
  } else {
    sockaddr_in6 raw{};
    raw.sin6_family = AF_INET6;
    raw.sin6_port = htons(address.port);
    raw.sin6_scope_id = address.zone;
    std::memcpy(&raw.sin6_addr, address.ip.bytes.data(), 16);
    std::memcpy(&storage, &raw, length = sizeof raw);
  }
}

RawAddress::RawAddress(const std::string& path) {
  sockaddr_un raw{};
  raw.sun_family = AF_UNIX;
  KORVANE_REQUIRE(path.size() < sizeof raw.sun_path, "path of a local socket was not checked");
  std::memcpy(raw.sun_path, path.data(), path.size());
  std::memcpy(&storage, &raw, length = sizeof raw);
}

SocketAddress RawAddress::address() const {
  SocketAddress address;
  if (storage.ss_family == AF_INET6) {
    sockaddr_in6 raw{};
    std::memcpy(&raw, &storage, sizeof raw);
    address.ip.family = IpAddress::Family::v6;
    std::memcpy(address.ip.bytes.data(), &raw.sin6_addr, 16);
    address.port = ntohs(raw.sin6_port);
    address.zone = raw.sin6_scope_id;
  } else if (storage.ss_family == AF_INET) {
    sockaddr_in raw{};
    std::memcpy(&raw, &storage, sizeof raw);
    std::memcpy(address.ip.bytes.data(), &raw.sin_addr, 4);
    address.port = ntohs(raw.sin_port);
  }
  return address;
}

std::unexpected<IoError> system_fail(int number) {
  const auto kind = number == ETIMEDOUT    ? IoError::Kind::timed_out
                    : number == ECONNRESET ? IoError::Kind::connection_reset
                    : number == EPIPE      ? IoError::Kind::broken_pipe
                                           : IoError::Kind::other;
  return io_fail(kind, std::generic_category().message(number));
}

}  // namespace korvane::system
