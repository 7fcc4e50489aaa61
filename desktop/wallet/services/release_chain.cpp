#include "desktop/wallet/services/release_chain.hpp"

namespace korvane::wallet {

namespace {

std::unexpected<CommandError> invalid(std::string message) {
  return std::unexpected(CommandError{"WALLET_NETWORK_CONFIGURATION", std::move(message)});
}

}  // namespace

InstalledChain release_chain(const Result<std::optional<launch_config::LaunchConfig>>& installed) {
  if (!installed) return invalid(installed.error().text);
  if (!*installed) return std::nullopt;
  const launch_config::LaunchConfig& config = **installed;
  auto origins = Origins::bound(config);
  if (!origins) return invalid("Wallet service trust configuration is invalid.");
  const WalletScope scope{config.context.rules.network_id, config.context.genesis_id, {}};
  return ReleaseChain{scope, *std::move(origins)};
}

CommandResult<CustodyScope> custody_scope(const InstalledChain& chain) {
  if (!chain) return std::unexpected(chain.error());
  return *chain ? CustodyScope::of((*chain)->scope) : CustodyScope::network_pending();
}

}  // namespace korvane::wallet
