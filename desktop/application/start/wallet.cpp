#include "desktop/application/start/wallet.hpp"

#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "desktop/application/commands/payment_commands.hpp"
#include "desktop/application/commands/wallet_commands.hpp"
#include "desktop/launch_config/launch_config.hpp"
#include "desktop/wallet/channel/computer_trouble.hpp"
#include "desktop/wallet/payments/payment_engine.hpp"
#include "desktop/wallet/scan/public_sync.hpp"
#include "desktop/wallet/worker/worker_process.hpp"

namespace korvane::application {
namespace {

constexpr const char* PROGRESS = "KORVANE_WALLET_PROGRESS";
constexpr const char* HAND_BACK = "KORVANE_WALLET_REFRESH_SESSION";

// Returns this process's environment, by which the worker finds language and keychain. Leaves out
// the two variables that are set for each worker.
std::vector<std::string> worker_environment() {
  std::vector<std::string> kept;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    const std::string_view text = *entry;
    const std::string_view name = text.substr(0, text.find('='));
    if (name != PROGRESS && name != HAND_BACK) kept.emplace_back(text);
  }
  return kept;
}

// Returns the function that follows the chain, also while the wallet is locked. Empty without a
// network.
wallet::FollowChain follow_chain(const Wallet::Services& services) {
  const auto& chain = services.network.chain();
  if (!chain || !*chain || !services.data_directory) return {};
  const auto sync = std::make_shared<wallet::PublicSync>(**chain, *services.data_directory,
                                                         services.keychain, services.clock);
  return [sync](const std::optional<wallet::AppliedView>& applied,
                const std::function<bool()>& unwanted) -> wallet::Followed {
    std::optional<wallet::VerifiedHead> head;
    if (applied) head = {applied->height, applied->tip};
    const auto round = sync->run(head, unwanted);
    return {round.verified_height, round.cached_height,
            round.wrong_clock ? wallet::trouble_sentence(wallet::wrong_clock()) : std::nullopt};
  };
}

}  // namespace

Wallet::Wallet(const Services& services)
    : worker_({.data_directory = services.data_directory,
               .scope = wallet::custody_scope(services.network.chain()),
               .dialogs = services.dialogs,
               .screen = services.screen,
               .clock = services.clock,
               .hold = hold_,
               .send_event =
                   [this](const std::string& name, const JsonValue& value) {
                     if (application_ != nullptr) application_->send_event(name, value);
                   },
               .environment = worker_environment(),
               .review_recipient = [&network = services.network](
                                       const std::string& full_address,
                                       const wallet::ShortRecipientReview& review,
                                       const Cancellation& cancellation) -> CommandResult<> {
                 KORVANE_TRY(network.short_addresses().authorize_review(full_address, review,
                                                                        cancellation));
                 return {};
               },
               .follow_chain = follow_chain(services)}) {}

void Wallet::join(Application& application) {
  application_ = &application;
  add_wallet_commands(application.commands(), application.steps(), worker_);
  add_payment_commands(application.commands(), worker_);
}

int run_wallet_worker(std::span<const std::string> arguments, platform::Keychain& keychain) {
  const auto chain = [](const platform::Path& data) {
    return wallet::release_chain(launch_config::load_installed(data));
  };
  const SystemClock clock;
  return wallet::run_worker(arguments,
                            {.installed_chain = chain,
                             .keychain = keychain,
                             .engine = wallet::payment_engine({clock, wallet::native_prover}),
                             .reports_progress = std::getenv(PROGRESS) != nullptr,
                             .hands_back = std::getenv(HAND_BACK) != nullptr});
}

}  // namespace korvane::application
