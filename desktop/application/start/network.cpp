#include "desktop/application/start/network.hpp"

#include "chain/addresses/public_network.hpp"
#include "desktop/application/commands/short_address_commands.hpp"
#include "desktop/application/commands/wallet_service_commands.hpp"
#include "desktop/launch_config/launch_config.hpp"

namespace korvane::application {

namespace {

using Launch = Result<std::optional<launch_config::LaunchConfig>>;

Launch installed_launch(const std::optional<platform::Path>& data_directory) {
  if (!data_directory) return std::nullopt;
  // Checked first, because the disk with this folder may be connected at any moment.
  std::error_code failure;
  const bool is_there = std::filesystem::is_directory(*data_directory, failure);
  Launch launch = launch_config::load_installed(*data_directory);
  // A disk that is not connected may hold a network.
  if (launch && !*launch && !is_there) {
    return fail(data_directory->native() +
                " was not there when Korvane started. Connect its disk, and open Korvane again.");
  }
  return launch;
}

wallet::InstalledChain installed_chain(const std::optional<platform::Path>& data_directory,
                                       const Launch& launch) {
  if (!data_directory) return std::unexpected(wallet::wallet_unavailable());
  return wallet::release_chain(launch);
}

}  // namespace

Network::Network(std::optional<platform::Path> data_directory, const Clock& clock)
    : data_directory_(std::move(data_directory)),
      launch_(installed_launch(data_directory_)),
      chain_(installed_chain(data_directory_, launch_)),
      short_addresses_({.chain = chain_,
                        .clock = clock,
                        .ask_node = [this](const wallet::WalletScope& scope,
                                           const Id& fingerprint) -> IoResult<Bytes> {
                          if (node_lookup_) return node_lookup_(scope, fingerprint);
                          return io_fail(IoError::Kind::other, "no node runs here");
                        },
                        .submitting =
                            [this](const std::string& short_address) {
                              if (application_ == nullptr) return;
                              application_->send_event("wallet-short-registration-submitting",
                                                       short_address);
                            },
                        .key = addresses::public_network().directory_key}) {}

void Network::join(Application& application) {
  application_ = &application;
  add_wallet_service_commands(application.commands(), data_directory_, chain_);
  add_short_address_commands(application.commands(), short_addresses_);
}

}  // namespace korvane::application
