#include "desktop/wallet/payments/tests/paying_application.hpp"

#include <unistd.h>

#include <fstream>

#include "chain/ledger/testing/fixture_network.hpp"
#include "desktop/platform/testing/scripted_dialogs.hpp"
#include "desktop/platform/testing/scripted_panel.hpp"
#include "desktop/wallet/session/sending.hpp"
#include "desktop/wallet/session/tests/test_worker.hpp"
#include "foundation/system/testing/file_content.hpp"

namespace korvane::wallet {
namespace {

namespace fs = std::filesystem;

constexpr const char* NETWORK = "network-of-tests";
constexpr const char* ROOT = "root.pem";

struct Installation {
  explicit Installation(const fs::path& data) {
    std::ifstream file(data / NETWORK);
    std::array<std::string, ChainServices::COUNT> services;
    file >> now >> fee >> recipient >> services[0] >> services[1] >> services[2];
    launch_config::LocalWallet local;
    local.root_certificate = system::content_of<Bytes>(data / ROOT);
    for (std::size_t i = 0; i < services.size(); ++i) {
      local.services[i] = system::SocketAddress::parse(services[i]).value();
    }
    const ledger::FixtureNetwork network;
    chain = release_chain(
        launch_config::LaunchConfig{.context = ledger::HistoryContext(network.genesis),
                                    .genesis = network.genesis.encode(),
                                    .wallet = std::move(local)});
  }

  std::uint64_t now = 0;
  std::string fee, recipient;
  InstalledChain chain;
};

void print(std::string_view text) {
  std::ignore = ::write(STDOUT_FILENO, text.data(), text.size());
}

}  // namespace

void prepare_for_application(const PayingWallet& wallet) {
  const fs::path data = wallet.home.path();
  const auto& launch = std::get<launch_config::LocalWallet>(wallet.services.launch().wallet);
  std::ofstream file(data / NETWORK);
  file << wallet.clock.unix_ms() << ' ' << wallet.fee() << ' ' << wallet.recipient();
  for (const auto& service : launch.services) file << ' ' << service.text();
  std::ofstream(data / ROOT) << text_of(launch.root_certificate);
}

int run_paying_application(std::span<const std::string> arguments) {
  const fs::path data = arguments[0];
  const Installation installation(data);
  const SettableClock clock(installation.now);
  platform::ScriptedPanel panel([](const auto&) { return std::nullopt; });
  platform::ScriptedDialogs dialogs(
      [](const auto&) { return platform::ScriptedDialogs::Answer(std::size_t{0}); });
  const UpdateHold hold;
  Worker worker({.data_directory = data,
                 .scope = custody_scope(installation.chain),
                 .dialogs = dialogs,
                 .screen = {panel, clock},
                 .clock = clock,
                 .hold = hold,
                 .send_event = [](const std::string&, const JsonValue&) {},
                 .environment = environment_for("pays"),
                 .review_recipient = {},
                 .follow_chain = {}});
  const WalletScope& scope = (*installation.chain)->scope;
  const auto ticket = worker.session().ticket().value();
  worker.session()
      .open(ticket, OpenedWallet{{scope.network, 0, {}}, {}, binding_of(scope)})
      .value();
  if (arguments[2] == IN_PARTS) {
    const auto digits = arguments[1];
    const BatchRequest request{.id = std::string(64 - digits.size(), '0') + digits,
                               .recipient = installation.recipient,
                               .amount_atoms = digits};
    const auto paid = worker.run({"send_batch", to_secret_json(record_json(request))}, ticket, {});
    print(paid ? "sent" : paid.error().code);
  } else {
    const auto paid =
        send_payment(worker, {installation.recipient, arguments[1], installation.fee}, ticket, {});
    print(!paid ? paid.error().code : *paid ? "sent" : "cancelled");
  }
  std::ignore = worker.run({"refresh_silent"}, ticket, {});
  return 0;
}

int run_paying_worker(std::span<const std::string> arguments) {
  const fs::path data = fs::path(arguments[1]).parent_path().parent_path().parent_path();
  const Installation installation(data);
  const SettableClock clock(installation.now);
  platform::FileKeychain keychain(data / "keychain");
  return run_worker(arguments, {.installed_chain = [&](const auto&) { return installation.chain; },
                                .keychain = keychain,
                                .engine = payment_engine({clock, marked_prover})});
}

}  // namespace korvane::wallet
