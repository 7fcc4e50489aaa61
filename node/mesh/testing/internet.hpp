#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "node/mesh/discovery/connector.hpp"

namespace korvane::mesh {

// Public addresses that lead to listeners of this machine. Whoever is dialled learns from which of
// them the call comes.
class Internet {
 public:
  void join(const system::SocketAddress& address, const system::SocketAddress& listener);
  void leave(const system::SocketAddress& address);

  // Dials for the node at this address. The internet must outlive it.
  OpenConnection from(const system::IpAddress& address);
  // Who has opened a connection that a listener has accepted. Known once its first byte is there.
  system::IpAddress origin(const system::SocketAddress& peer);

 private:
  std::mutex mutex_;
  std::map<system::SocketAddress, system::SocketAddress> listeners_;
  std::map<system::SocketAddress, system::IpAddress> origins_;
};

}  // namespace korvane::mesh
