#include "node/mesh/port_mapping/port_control.hpp"

#include <algorithm>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::mesh {

using system::IpAddress;

namespace {

constexpr std::uint8_t IPV4_AS_IPV6[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};

bool starts_with(ByteView answer, std::initializer_list<std::uint8_t> head) {
  return std::ranges::equal(answer.first(head.size()), head);
}

ByteView first_four(const IpAddress& ip) { return ByteView(ip.bytes).first(4); }
IpAddress address_at(ByteView answer, std::size_t offset) {
  return IpAddress::v4(answer[offset], answer[offset + 1], answer[offset + 2], answer[offset + 3]);
}

std::uint32_t seconds(const MappingRequest& request) {
  return static_cast<std::uint32_t>(request.lifetime.count());
}

std::optional<Mapping> granted(const MappingRequest& request, const IpAddress& external,
                               std::uint16_t port, std::uint32_t lifetime,
                               PortMapping::Protocol protocol) {
  const auto kept = std::min(request.lifetime, std::chrono::seconds(lifetime));
  if (port == 0 || kept.count() == 0 || !usable_external(external)) return std::nullopt;
  return Mapping{{external, port}, kept, protocol};
}

}  // namespace

namespace pcp {

namespace {
constexpr std::size_t MAP_BYTES = 60;
constexpr std::uint8_t TCP[] = {6, 0, 0, 0};
}  // namespace

Bytes map_request(const MappingRequest& request) {
  ByteWriter writer(MAP_BYTES);
  writer.u8(2).u8(1).u16_be(0).u32_be(seconds(request));
  writer.bytes(IPV4_AS_IPV6).bytes(first_four(request.local));
  writer.bytes(request.nonce).bytes(TCP);
  writer.u16_be(request.port).u16_be(request.wanted.port);
  const bool any = request.wanted.ip == IpAddress();
  writer.bytes(any ? Bytes(12) : Bytes(std::begin(IPV4_AS_IPV6), std::end(IPV4_AS_IPV6)));
  writer.bytes(first_four(request.wanted.ip));
  return std::move(writer).take();
}

std::optional<Mapping> read_map_answer(ByteView answer, const MappingRequest& request) {
  if (answer.size() < MAP_BYTES || !starts_with(answer, {2, 0x81, 0, 0}) ||
      !equal(answer.subspan(24, 12), request.nonce) || !equal(answer.subspan(36, 4), TCP) ||
      load_be<std::uint16_t>(&answer[40]) != request.port ||
      !equal(answer.subspan(44, 12), IPV4_AS_IPV6)) {
    return std::nullopt;
  }
  return granted(request, address_at(answer, 56), load_be<std::uint16_t>(&answer[42]),
                 load_be<std::uint32_t>(&answer[4]), PortMapping::Protocol::pcp);
}

}  // namespace pcp

namespace nat_pmp {

Bytes address_request() { return {0, 0}; }

std::optional<IpAddress> read_address_answer(ByteView answer) {
  if (answer.size() != 12 || !starts_with(answer, {0, 128, 0, 0})) return std::nullopt;
  return address_at(answer, 8);
}

Bytes map_request(const MappingRequest& request) {
  ByteWriter writer(12);
  const bool removes = request.lifetime.count() == 0;
  writer.u8(0).u8(2).u16_be(0).u16_be(request.port);
  writer.u16_be(removes ? 0 : request.wanted.port).u32_be(seconds(request));
  return std::move(writer).take();
}

std::optional<Mapping> read_map_answer(ByteView answer, const MappingRequest& request,
                                       const IpAddress& external) {
  if (answer.size() != 16 || !starts_with(answer, {0, 130, 0, 0}) ||
      load_be<std::uint16_t>(&answer[8]) != request.port) {
    return std::nullopt;
  }
  return granted(request, external, load_be<std::uint16_t>(&answer[10]),
                 load_be<std::uint32_t>(&answer[12]), PortMapping::Protocol::nat_pmp);
}

}  // namespace nat_pmp

}  // namespace korvane::mesh
