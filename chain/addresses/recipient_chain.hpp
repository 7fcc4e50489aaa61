#pragma once

#include <string>
#include <string_view>

#include "chain/addresses/directory_wire_error.hpp"
#include "chain/addresses/full_address.hpp"

namespace korvane::addresses {

// Everything that is known of a recipient on one chain, from his full address.
struct ChainRecipient {
  std::string network_hex;
  std::string genesis_hex;
  std::string short_address;
  std::string full_address;
  Id fingerprint;
};

// The chain to which addresses belong. The network binds full addresses, the genesis the
// fingerprints that short addresses hold, so the same keys have another short address elsewhere.
struct Chain {
  Id network;
  Id genesis;

  bool operator==(const Chain&) const = default;

  static Result<Chain> parse(std::string_view network, std::string_view genesis);

  Result<AddressBytes> canonical_public(std::string_view full_address) const;
  Id digest(const AddressBytes& address) const;
  Result<Id> fingerprint_full(std::string_view full_address) const;
  Result<ChainRecipient> from_full(std::string_view full_address) const;
};

// The text "pe1p…" of a fingerprint. In upper case it is read, too, but not by the second reader.
std::string encode_short(const Id& fingerprint);
Result<Id> parse_short(std::string_view text);
DirectoryResult<Id> canonical_short_fingerprint(std::string_view text);

}  // namespace korvane::addresses
