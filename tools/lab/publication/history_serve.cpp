// Serves what a node exports for wallets.

#include <thread>

#include "node/runtime/service/stop_signals.hpp"
#include "tools/lab/publication/wallet_service.hpp"

namespace korvane::lab {
namespace {

Result<> serve(const Call& call) {
  if (call.arguments().size() != 1) give_up("name the folder of a node, or of an export");
  const auto address = system::SocketAddress::parse(call.text("--listen", "127.0.0.1:0"));
  if (!address) give_up("an address looks like 127.0.0.1:8080");
  const runtime::StopSignals signals;
  const WalletService service(std::filesystem::absolute(call.arguments()[0]), *address);
  say("http://{}", service.address().text());
  while (!signals.received()) std::this_thread::sleep_for(std::chrono::milliseconds(50));
  return {};
}

const Subcommand SERVE{"history serve",
                       "Answers wallets from what a node exports, until it is interrupted",
                       serve,
                       {{"--listen", "ADDRESS", "where (127.0.0.1:0, a free port)"}},
                       "DIR"};

}  // namespace
}  // namespace korvane::lab
