#include "desktop/wallet/records/scopes.hpp"

#include "chain/addresses/public_network.hpp"
#include "desktop/wallet/channel/wallet_errors.hpp"

namespace korvane::wallet {

CommandResult<WalletScope> WalletScope::from_pins(std::string_view network,
                                                  std::string_view genesis,
                                                  std::optional<std::uint64_t> isolated) {
  const auto network_id = from_hex<32>(network);
  const auto genesis_id = from_hex<32>(genesis);
  if (!network_id || !genesis_id) {
    return std::unexpected(wallet_unavailable());
  }
  return WalletScope{*network_id, *genesis_id, isolated};
}

std::filesystem::path WalletScope::directory(const std::filesystem::path& data_directory,
                                             const std::filesystem::path& development) const {
  const bool elsewhere = isolated && development.is_absolute();
  return (elsewhere ? development : data_directory) /
         (isolated ? "isolated-wallets" : "engineering-wallets") / to_hex(network) /
         to_hex(genesis);
}

CustodyScope CustodyScope::network_pending() {
  return {addresses::public_network().chain.network, {}};
}

std::filesystem::path CustodyScope::custody_file(
    const std::filesystem::path& data_directory) const {
  return data_directory / "public-wallets" / to_hex(id) / "wallet.pmnvlt";
}

}  // namespace korvane::wallet
