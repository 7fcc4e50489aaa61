#include "chain/addresses/recipient_chain.hpp"

#include "chain/addresses/descriptor.hpp"
#include "chain/addresses/identifiers.hpp"
#include "chain/addresses/short_address.hpp"

namespace korvane::addresses {

Result<Chain> Chain::parse(std::string_view network, std::string_view genesis) {
  const Id its_network =
      KORVANE_TRY(or_text(addresses::parse_network_id(network), "Invalid network ID."));
  const Id its_genesis =
      KORVANE_TRY(or_text(addresses::parse_network_id(genesis), "Invalid genesis ID."));
  return Chain{its_network, its_genesis};
}

Result<AddressBytes> Chain::canonical_public(std::string_view full_address) const {
  if (full_address.size() != FULL_ADDRESS_LENGTH ||
      !full_address.starts_with(FULL_ADDRESS_PREFIX)) {
    return fail("Use a complete pevf1 receiving address.");
  }
  return or_text(resolve(full_address, network), "Invalid full address or different network.");
}

Id Chain::digest(const AddressBytes& address) const { return descriptor_digest(genesis, address); }

Result<Id> Chain::fingerprint_full(std::string_view full_address) const {
  const AddressBytes address = KORVANE_TRY(canonical_public(full_address));
  return digest(address);
}

Result<ChainRecipient> Chain::from_full(std::string_view full_address) const {
  const Id fingerprint = KORVANE_TRY(fingerprint_full(full_address));
  return ChainRecipient{to_hex(network), to_hex(genesis), encode_short(fingerprint),
                        std::string(full_address), fingerprint};
}

std::string encode_short(const Id& fingerprint) {
  return ShortAddress{false, fingerprint}.encode();
}

Result<Id> parse_short(std::string_view text) {
  const auto parsed = ShortAddress::parse(text);
  if (!parsed || parsed->test_network) return fail("Invalid pe1p address or checksum.");
  return parsed->digest;
}

DirectoryResult<Id> canonical_short_fingerprint(std::string_view text) {
  const auto fingerprint = parse_short(text);
  if (!fingerprint || encode_short(*fingerprint) != text) {
    return directory_fail(DirectoryWireError::Kind::fingerprint_mismatch);
  }
  return *fingerprint;
}

}  // namespace korvane::addresses
