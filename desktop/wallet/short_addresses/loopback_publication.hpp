#pragma once

#include "chain/addresses/descriptor.hpp"
#include "desktop/wallet/services/loopback_service.hpp"

namespace korvane::wallet {

// Registers the descriptor with the service of a network of tests, and reads its whole directory
// back. True: the descriptor's short address leads there to the wallet that it belongs to.
CommandResult<bool> publish_at_loopback(const LoopbackService& service, const WalletScope& scope,
                                        const addresses::Descriptor& descriptor,
                                        const Cancellation& cancellation);

}  // namespace korvane::wallet
