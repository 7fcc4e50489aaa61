#include "desktop/wallet/channel/wallet_errors.hpp"

namespace korvane::wallet {

CommandError wallet_unavailable() {
  return {"WALLET_UNAVAILABLE", "The wallet process is not available."};
}

CommandError wallet_locked() {
  return {"WALLET_LOCKED", "The wallet is locked. Reopen it to check the latest payment status."};
}

}  // namespace korvane::wallet
