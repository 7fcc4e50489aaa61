#pragma once

#include <chrono>

#include "node/mesh/discovery/discovery.hpp"

namespace korvane::mesh {

// A port of the home router that leads to this node.
struct Mapping {
  system::SocketAddress external;
  std::chrono::seconds lifetime{0};  // from before it was asked for
  PortMapping::Protocol protocol = PortMapping::Protocol::pcp;

  bool operator==(const Mapping&) const = default;
};

// How long a mapping is asked for. A router that gives more is held to this.
inline constexpr std::chrono::seconds MAPPING_LIFETIME{600};

// Whether a router can have this address outside: not 0.0.0.0, no group, none with special meaning.
inline bool usable_external(const system::IpAddress& ip) {
  return ip != system::IpAddress() && (ip.bytes[0] & 0xf0) != 224;
}

}  // namespace korvane::mesh
