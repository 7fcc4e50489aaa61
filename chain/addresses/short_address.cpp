#include "chain/addresses/short_address.hpp"

#include "chain/addresses/bech32.hpp"

namespace korvane::addresses {
namespace {

constexpr std::string_view MAIN_PREFIX = "pe";
constexpr std::string_view TEST_PREFIX = "tpe";
constexpr std::uint8_t SHORT_VERSION = 1;

}  // namespace

Result<ShortAddress> ShortAddress::parse(std::string_view text) {
  if (text.size() != 62 && text.size() != 63) return fail("Invalid short address length.");
  const auto decoded = Bech32::decode(text);
  if (!decoded) return fail("Invalid short address encoding.");
  const bool test_network = decoded->prefix == TEST_PREFIX;
  if (!test_network && decoded->prefix != MAIN_PREFIX) return fail("Unsupported address network.");
  if (decoded->version != SHORT_VERSION) return fail("Unsupported short address version.");
  if (decoded->program.size() != Id::size()) return fail("Invalid short address digest width.");
  return ShortAddress{test_network, fixed_bytes(ByteView(decoded->program).first<32>())};
}

std::string ShortAddress::encode() const {
  return Bech32{std::string(test_network ? TEST_PREFIX : MAIN_PREFIX), SHORT_VERSION,
                Bytes(digest.begin(), digest.end())}
      .encode();
}

}  // namespace korvane::addresses
