#pragma once

#include <string>
#include <string_view>

#include "chain/addresses/descriptor.hpp"
#include "desktop/wallet/records/scopes.hpp"

namespace korvane::wallet {

// Whether money can go to a full address that somebody has pasted, on this network.
struct PublicRecipient {
  std::string short_address;
  std::string descriptor_hex;
};
CommandResult<PublicRecipient> resolve_public_recipient(const WalletScope& scope,
                                                        std::string_view full_address);

// The descriptor of a recipient whose two addresses belong together.
CommandResult<addresses::Descriptor> verified_pair(const WalletScope& scope,
                                                   std::string_view full_address,
                                                   std::string_view short_address);

}  // namespace korvane::wallet
