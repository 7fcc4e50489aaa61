#include "tools/lab/wallet/reward.hpp"

#include "desktop/wallet_engine/keys/wallet_keys.hpp"
#include "tools/lab/publication/wallet_follow.hpp"

namespace korvane::lab {

std::function<proofs::PaymentAddress(const Id& network)> reward_of(const Call& call) {
  const std::string file = call.text("--reward", "");
  if (file.empty()) return {};
  return [file](const Id& network) {
    const auto wallet = wallet_of_words(file, network);
    return need(wallet_engine::WalletKeys::from_seed(network, wallet.entropy(), 0)).address();
  };
}

}  // namespace korvane::lab
