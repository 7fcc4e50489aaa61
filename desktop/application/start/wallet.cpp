#include "desktop/application/start/wallet.hpp"

#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "desktop/application/commands/wallet_commands.hpp"
#include "desktop/launch_config/launch_config.hpp"
#include "desktop/wallet/worker/worker_process.hpp"

namespace korvane::application {
namespace {

constexpr const char* PROGRESS = "KORVANE_WALLET_PROGRESS";
constexpr const char* HAND_BACK = "KORVANE_WALLET_REFRESH_SESSION";

wallet::InstalledChain installed_chain(const std::optional<platform::Path>& data) {
  if (!data) return std::unexpected(wallet::unavailable());
  return wallet::release_chain(launch_config::load_installed(*data));
}

// Language and keychain are found by it.
std::vector<std::string> worker_environment() {
  std::vector<std::string> kept;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    const std::string_view text = *entry;
    const std::string_view name = text.substr(0, text.find('='));
    if (name != PROGRESS && name != HAND_BACK) kept.emplace_back(text);
  }
  return kept;
}

// What a worker can do with the chain.
wallet::Engine engine() { return {}; }

// What goes on while the wallet is locked.
wallet::FollowChain follow_chain(const wallet::InstalledChain&) { return {}; }

}  // namespace

Wallet::Wallet(const Services& services)
    : chain_(installed_chain(services.data_directory)),
      worker_({services.data_directory, wallet::custody_scope(chain_), services.dialogs,
               services.screen, services.clock, hold_,
               [this](const std::string& name, const JsonValue& value) {
                 if (application_ != nullptr) application_->send_event(name, value);
               },
               worker_environment(),
               [](const std::string&, const wallet::ShortRecipientReview&) -> CommandResult<> {
                 return std::unexpected(wallet::unavailable());
               },
               follow_chain(chain_)}) {}

void Wallet::join(Application& application) {
  application_ = &application;
  add_wallet_commands(application.commands(), application.steps(), worker_);
}

int run_wallet_worker(std::span<const std::string> arguments, platform::Keychain& keychain) {
  const auto chain = [](const platform::Path& data) { return installed_chain(data); };
  return wallet::run_worker(arguments, {.installed_chain = chain,
                                        .keychain = keychain,
                                        .engine = engine(),
                                        .reports_progress = std::getenv(PROGRESS) != nullptr,
                                        .hands_back = std::getenv(HAND_BACK) != nullptr});
}

}  // namespace korvane::application
