#include "desktop/application/start/mining.hpp"

#include "desktop/application/commands/miner_commands.hpp"

namespace korvane::application {

Mining::Mining(const Services& services)
    : dialogs_(services.dialogs),
      network_(services.network),
      miner_({.data_directory = services.data_directory,
              .launch = services.network.launch(),
              .hold = services.wallet.hold(),
              .clock = services.clock,
              .node = miner::NodeProgram::installed(services.node_digest),
              .recipient =
                  [&wallet = services.wallet](const wallet::CustodyBinding& binding) {
                    return wallet.worker().mining_recipient(binding);
                  },
              .wallet_height =
                  [&wallet = services.wallet] { return wallet.worker().sync().chain_height(); },
              .wallet_view = [&wallet = services.wallet] { return wallet.worker().open_view(); },
              .ask_wallet = [&wallet = services.wallet] { wallet.worker().sync().sync_now(); },
              // Without a keychain there is no notice, and only the miner's status shows that
              // mining has stopped.
              .stopped =
                  [this, &messages = services.messages](const std::string& run) {
                    std::ignore =
                        messages.publish(run, user_messages::Kind::mining_stopped, ending_);
                  }}) {}

void Mining::join(Application& application) {
  add_miner_commands(application.commands(), miner_, dialogs_);
  network_.ask_node([this](const wallet::WalletScope& scope, const Id& fingerprint) {
    return miner_.directory_lookup(scope, fingerprint);
  });
  // An error does not end the application: the miner then refuses to mine.
  application.steps().start_miner_monitor = [this] { std::ignore = miner_.start(); };
  application.steps().end_miner = [this] {
    ending_.cancel();
    miner_.stop_for_exit();
  };
}

}  // namespace korvane::application
