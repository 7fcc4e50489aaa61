#pragma once

#include "desktop/wallet/payments/engine.hpp"

namespace korvane::wallet {

// What the last summary said, without asking anybody. A payment that was made since is in it:
// whoever does not find it takes it for lost, and pays again.
Result<Summary> saved_view(const OpenWallet& wallet);

}  // namespace korvane::wallet
