#include "node/mesh/discovery/network_group.hpp"

namespace korvane::mesh {

using system::IpAddress;

IpAddress without_mapping(const IpAddress& address) {
  constexpr std::array<std::uint8_t, 12> mapped = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};
  const auto& bytes = address.bytes;
  if (address.family == IpAddress::Family::v4 || !equal(ByteView(bytes).first(12), mapped)) {
    return address;
  }
  return IpAddress::v4(bytes[12], bytes[13], bytes[14], bytes[15]);
}

NetworkGroup network_group(const IpAddress& address) {
  const IpAddress canonical = without_mapping(address);
  const auto& bytes = canonical.bytes;
  if (canonical.family == IpAddress::Family::v4) return {{4, bytes[0], bytes[1], 0, 0}};
  return {{6, bytes[0], bytes[1], bytes[2], bytes[3]}};
}

NetworkGroup network_group(const IpAddress& address, const Id& peer) {
  const IpAddress canonical = without_mapping(address);
  const bool unique_local =
      canonical.family == IpAddress::Family::v6 && (canonical.bytes[0] & 0xfe) == 0xfc;
  if (!canonical.is_private_v4() && !canonical.is_loopback() && !unique_local) {
    return network_group(address);
  }
  return {{0, peer.bytes[0], peer.bytes[1], peer.bytes[2], peer.bytes[3]}};
}

}  // namespace korvane::mesh
