#include "foundation/system/sockets/address.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <net/if.h>

#include <algorithm>
#include <limits>
#include <span>

#include "foundation/values/numbers/decimal.hpp"

namespace korvane::system {

namespace {

constexpr std::array<std::uint8_t, 12> MAPPED_V4 = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};

// Formats an IPv6 address. The system's own function would write forms like ::1.2.3.4 even for
// addresses that are not mapped IPv4 ones.
std::string v6_text(const std::array<std::uint8_t, 16>& bytes) {
  if (std::ranges::equal(std::span(bytes).first<12>(), MAPPED_V4)) {
    return fmt::format("::ffff:{}.{}.{}.{}", bytes[12], bytes[13], bytes[14], bytes[15]);
  }
  std::array<unsigned, 8> groups{};
  for (std::size_t i = 0; i < 8; ++i)
    groups[i] = static_cast<unsigned>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
  // "::" replaces the longest run of two or more zero groups, or the first one if several are as
  // long.
  std::size_t run = 0;
  std::size_t run_length = 1;
  for (std::size_t begin = 0; begin < 8; ++begin) {
    std::size_t end = begin;
    while (end < 8 && groups[end] == 0) ++end;
    if (end - begin > run_length) {
      run = begin;
      run_length = end - begin;
    }
  }
  const auto join = [&](std::size_t begin, std::size_t end) {
    return fmt::format("{:x}", fmt::join(groups.begin() + begin, groups.begin() + end, ":"));
  };
  return run_length < 2 ? join(0, 8) : join(0, run) + "::" + join(run + run_length, 8);
}

std::optional<std::uint32_t> parse_zone(std::string_view text) {
  const auto number = u64_from_decimal(text);
  const std::uint64_t zone = number ? *number : if_nametoindex(std::string(text).c_str());
  if (zone == 0 || zone > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
  return static_cast<std::uint32_t>(zone);
}

}  // namespace

std::optional<IpAddress> IpAddress::parse(std::string_view text) {
  IpAddress address;
  const std::string terminated(text);
  if (terminated.find('\0') != std::string::npos) return std::nullopt;
  if (inet_pton(AF_INET, terminated.c_str(), address.bytes.data()) == 1) return address;
  address = {Family::v6, {}};
  if (inet_pton(AF_INET6, terminated.c_str(), address.bytes.data()) == 1) return address;
  return std::nullopt;
}

std::string IpAddress::text() const {
  if (family == Family::v6) return v6_text(bytes);
  return fmt::format("{}.{}.{}.{}", bytes[0], bytes[1], bytes[2], bytes[3]);
}

bool IpAddress::is_loopback() const {
  if (family == Family::v4) return bytes[0] == 127;
  return bytes[15] == 1 &&
         std::ranges::all_of(std::span(bytes).first<15>(), [](auto byte) { return byte == 0; });
}

bool IpAddress::is_link_local_v6() const {
  return family == Family::v6 && bytes[0] == 0xfe && bytes[1] / 64 == 2;
}

bool IpAddress::is_private_v4() const {
  if (family != Family::v4) return false;
  return bytes[0] == 10 || (bytes[0] == 172 && bytes[1] / 16 == 1) ||
         (bytes[0] == 192 && bytes[1] == 168);
}

std::optional<SocketAddress> SocketAddress::parse(std::string_view text) {
  const auto colon = text.rfind(':');
  if (colon == std::string_view::npos) return std::nullopt;
  const auto port = u64_from_decimal(text.substr(colon + 1));
  auto host = text.substr(0, colon);
  const bool bracketed = host.starts_with('[') && host.ends_with(']');
  if (bracketed) host = host.substr(1, host.size() - 2);
  const auto percent = std::min(host.find('%'), host.size());
  const auto ip = IpAddress::parse(host.substr(0, percent));
  if (!ip || !port || *port > 65535 || bracketed != (ip->family == IpAddress::Family::v6))
    return std::nullopt;
  SocketAddress address{*ip, static_cast<std::uint16_t>(*port)};
  if (percent < host.size()) {
    const auto zone = parse_zone(host.substr(percent + 1));
    if (!zone || !ip->is_link_local_v6()) return std::nullopt;
    address.zone = *zone;
  }
  return address;
}

std::string SocketAddress::text() const {
  if (zone != 0) return fmt::format("[{}%{}]:{}", ip.text(), zone, port);
  if (ip.family == IpAddress::Family::v6) return fmt::format("[{}]:{}", ip.text(), port);
  return fmt::format("{}:{}", ip.text(), port);
}

}  // namespace korvane::system
