#include "node/mesh/testing/internet.hpp"

namespace korvane::mesh {

void Internet::join(const system::SocketAddress& address, const system::SocketAddress& listener) {
  const std::lock_guard lock(mutex_);
  listeners_.insert_or_assign(address, listener);
}

void Internet::leave(const system::SocketAddress& address) {
  const std::lock_guard lock(mutex_);
  listeners_.erase(address);
}

OpenConnection Internet::from(const system::IpAddress& address) {
  return [this, address](const system::SocketAddress& to,
                         const Deadline& deadline) -> IoResult<system::Stream> {
    std::optional<system::SocketAddress> listener;
    {
      const std::lock_guard lock(mutex_);
      const auto found = listeners_.find(to);
      if (found != listeners_.end()) listener = found->second;
    }
    if (!listener) return io_fail(IoError::Kind::other, "no route to host");
    auto stream = KORVANE_TRY(system::connect_tcp(*listener, deadline));
    const auto local = KORVANE_TRY(stream.local_address());
    const std::lock_guard lock(mutex_);
    origins_.insert_or_assign(local, address);
    return stream;
  };
}

system::IpAddress Internet::origin(const system::SocketAddress& peer) {
  const std::lock_guard lock(mutex_);
  return origins_.at(peer);
}

}  // namespace korvane::mesh
