#include "desktop/wallet/short_addresses/recipient.hpp"

#include "desktop/wallet/channel/payment_requests.hpp"
#include "desktop/wallet/services/loopback_service.hpp"

namespace korvane::wallet {

namespace {

using addresses::Descriptor;

std::unexpected<CommandError> refuse(const char* message) {
  return std::unexpected(CommandError{"WALLET_RECIPIENT", message});
}

CommandResult<Descriptor> resolve_full(const WalletScope& scope, std::string_view text) {
  const auto read = addresses::read_full(text);
  if (!read) return refuse("The full address is invalid.");
  if (read->network != scope.network) {
    return std::unexpected(
        CommandError{"WALLET_RECIPIENT_NETWORK", "The address is for a different network."});
  }
  auto descriptor = Descriptor::new_v2(scope.network_class() != 0, scope.genesis, read->address);
  if (!descriptor) return std::unexpected(endpoint_probe());
  return *std::move(descriptor);
}

}  // namespace

CommandResult<PublicRecipient> resolve_public_recipient(const WalletScope& scope,
                                                        std::string_view full_address) {
  if (!full_address.starts_with(addresses::FULL_ADDRESS_PREFIX)) {
    return refuse("Paste the recipient's full pevf1 address.");
  }
  const Descriptor descriptor = KORVANE_TRY(resolve_full(scope, full_address));
  return PublicRecipient{descriptor.short_address().encode(), to_hex(descriptor.bytes())};
}

CommandResult<Descriptor> verified_pair(const WalletScope& scope, std::string_view full_address,
                                        std::string_view short_address) {
  constexpr const char* MISMATCH =
      "The short and full addresses do not identify the same recipient.";
  if (full_address.size() > MOST_ADDRESS ||
      !full_address.starts_with(addresses::FULL_ADDRESS_PREFIX)) {
    return refuse(MISMATCH);
  }
  Descriptor descriptor = KORVANE_TRY(resolve_full(scope, full_address));
  if (descriptor.short_address().encode() != short_address) return refuse(MISMATCH);
  return descriptor;
}

}  // namespace korvane::wallet
