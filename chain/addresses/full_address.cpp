#include "chain/addresses/full_address.hpp"

#include <array>
#include <cstdint>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::addresses {
namespace {

const crypto::HashContext COMMITMENT("pelmira native recipient directory v1");
const crypto::HashContext TEXT_CHECKSUM("pelmira native recipient text checksum v1");

constexpr std::string_view SHORT_PREFIX = "pevs1";
constexpr std::string_view BASE32_ALPHABET = "abcdefghijklmnopqrstuvwxyz234567";
constexpr std::uint8_t TEXT_VERSION = 1;
constexpr std::size_t CHECKSUM_BYTES = 8;
constexpr std::size_t FULL_PAYLOAD = 1 + 32 + AddressBytes::size();
constexpr std::size_t SHORT_PAYLOAD = 1 + 32;

constexpr std::size_t text_length(std::size_t payload) {
  return FULL_ADDRESS_PREFIX.size() + (8 * (payload + CHECKSUM_BYTES) + 4) / 5;
}
static_assert(text_length(FULL_PAYLOAD) == FULL_ADDRESS_LENGTH);

constexpr std::uint8_t NO_SYMBOL = 32;
constexpr auto SYMBOLS = [] {
  std::array<std::uint8_t, 256> symbols{};
  symbols.fill(NO_SYMBOL);
  for (std::uint8_t i = 0; i < BASE32_ALPHABET.size(); ++i) {
    symbols[static_cast<std::uint8_t>(BASE32_ALPHABET[i])] = i;
  }
  return symbols;
}();

FixedBytes<CHECKSUM_BYTES> checksum(std::string_view prefix, const Id& network, ByteView payload) {
  const Id hash = TEXT_CHECKSUM.hash({bytes_of(prefix), network, payload});
  return fixed_bytes(std::span(hash.bytes).first<CHECKSUM_BYTES>());
}

std::string encode(std::string_view prefix, const Id& network, ByteView payload) {
  ByteWriter writer(payload.size() + CHECKSUM_BYTES);
  writer.bytes(payload).bytes(checksum(prefix, network, payload));
  std::string text(prefix);
  text.reserve(text_length(payload.size()));
  unsigned pending = 0, bits = 0;
  for (const std::uint8_t byte : writer.view()) {
    pending = pending << 8 | byte;
    for (bits += 8; bits >= 5; bits -= 5) text += BASE32_ALPHABET[pending >> (bits - 5) & 31];
  }
  if (bits > 0) text += BASE32_ALPHABET[pending << (5 - bits) & 31];
  return text;
}

template <std::size_t PAYLOAD>
using Checksummed = FixedBytes<PAYLOAD + CHECKSUM_BYTES>;

template <std::size_t PAYLOAD>
Result<Checksummed<PAYLOAD>> decode(std::string_view prefix, std::string_view text) {
  if (!text.starts_with(prefix) || text.size() != text_length(PAYLOAD)) {
    return fail("Invalid receiving address length.");
  }
  Checksummed<PAYLOAD> bytes;
  auto out = bytes.begin();
  unsigned pending = 0, bits = 0;
  for (const char letter : text.substr(prefix.size())) {
    const std::uint8_t symbol = SYMBOLS[static_cast<std::uint8_t>(letter)];
    if (symbol == NO_SYMBOL) return fail("Invalid receiving address alphabet.");
    pending = pending << 5 | symbol;
    bits += 5;
    if (bits < 8) continue;
    bits -= 8;
    *out++ = static_cast<std::uint8_t>(pending >> bits);
  }
  // The unused bits must be zero. Otherwise one address would have several texts.
  const bool padded_with_zeros = (pending & ((1u << bits) - 1)) == 0;
  if (out != bytes.end() || !padded_with_zeros) return fail("Invalid receiving address encoding.");
  return bytes;
}

template <std::size_t SIZE>
Result<> check(std::string_view prefix, const Id& network, const FixedBytes<SIZE>& bytes) {
  const std::span<const std::uint8_t, SIZE> all(bytes.bytes);
  const auto expected = checksum(prefix, network, all.template first<SIZE - CHECKSUM_BYTES>());
  if (!equal(expected, all.template last<CHECKSUM_BYTES>())) {
    return fail("Receiving address checksum or network mismatch.");
  }
  return {};
}

}  // namespace

AddressBytes address_bytes(const proofs::PaymentAddress& address) {
  AddressBytes bytes;
  const auto key = std::ranges::copy(address.owner().to_bytes(), bytes.begin()).out;
  std::ranges::copy(address.encapsulation_key(), key);
  return bytes;
}

Result<proofs::PaymentAddress> validate(const AddressBytes& address) {
  const std::span<const std::uint8_t, AddressBytes::size()> bytes(address.bytes);
  const auto owner = proofs::Digest::from_bytes(bytes.first<48>());
  if (!owner) return fail("Noncanonical V1 owner field.");
  return or_text(proofs::PaymentAddress::create(*owner, fixed_bytes(bytes.subspan<48>())),
                 "Invalid V1 receiving key.");
}

Result<std::string> full_address_text(const Id& network, const AddressBytes& address) {
  KORVANE_TRY(validate(address));
  ByteWriter payload(FULL_PAYLOAD);
  payload.u8(TEXT_VERSION).bytes(network).bytes(address);
  return encode(FULL_ADDRESS_PREFIX, network, payload.view());
}

Result<FullAddress> read_full(std::string_view text) {
  const auto bytes = KORVANE_TRY(decode<FULL_PAYLOAD>(FULL_ADDRESS_PREFIX, text));
  const std::span all(bytes.bytes);
  const FullAddress result{fixed_bytes(all.subspan<1, 32>()),
                           fixed_bytes(all.subspan<33, AddressBytes::size()>())};
  KORVANE_TRY(check(FULL_ADDRESS_PREFIX, result.network, bytes));
  if (bytes.bytes[0] != TEXT_VERSION) return fail("Unsupported full receiving address.");
  KORVANE_TRY(validate(result.address));
  return result;
}

Id commitment(const Id& network, const AddressBytes& address) {
  return COMMITMENT.hash({network, address});
}

std::string commitment_text(const Id& network, const Id& commitment) {
  ByteWriter payload(SHORT_PAYLOAD);
  payload.u8(TEXT_VERSION).bytes(commitment);
  return encode(SHORT_PREFIX, network, payload.view());
}

Result<Id> read_commitment(std::string_view text, const Id& network) {
  const auto bytes = KORVANE_TRY(decode<SHORT_PAYLOAD>(SHORT_PREFIX, text));
  KORVANE_TRY(check(SHORT_PREFIX, network, bytes));
  if (bytes.bytes[0] != TEXT_VERSION) return fail("Unsupported short receiving address.");
  return fixed_bytes(std::span(bytes.bytes).subspan<1, 32>());
}

Result<AddressBytes> resolve(std::string_view text, const Id& network,
                             std::optional<std::string_view> contact) {
  if (text.starts_with(FULL_ADDRESS_PREFIX)) {
    const FullAddress read = KORVANE_TRY(read_full(text));
    if (read.network != network) return fail("Recipient network or version differs.");
    return read.address;
  }
  if (!text.starts_with(SHORT_PREFIX)) {
    return fail(
        "Use a native V1 full or short address. Legacy website addresses are incompatible.");
  }
  const Id committed = KORVANE_TRY(read_commitment(text, network));
  if (!contact) {
    return fail("Short address unresolved. Import its full address contact record first.");
  }
  if (!contact->starts_with(FULL_ADDRESS_PREFIX)) {
    return fail("A full V1 address is required to resolve this contact.");
  }
  const AddressBytes address = KORVANE_TRY(resolve(*contact, network));
  if (commitment(network, address) != committed) return fail("Short address commitment mismatch.");
  return address;
}

}  // namespace korvane::addresses
