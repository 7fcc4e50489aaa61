#pragma once

#include "desktop/wallet/payments/operation.hpp"

// A payment in one transaction. It is on disk before anything of it leaves the machine; from then
// on nobody says that it has failed, as long as any block may still hold it.
namespace korvane::wallet {

Engine::Paid send(const OpenWallet& wallet, const PaymentMeans& means, const SendRequest& request,
                  const ConfirmSend& confirm);

// Sends the newest payment again that no service has confirmed. Nothing: there is none, or the user
// has declined.
Engine::Paid retry(const OpenWallet& wallet, const PaymentMeans& means,
                   const ConfirmRetry& confirm);

// Sends what the journal holds to all services. Fails only if that can't be written down, and then
// nothing was sent.
Result<> send_again(PaymentOperation& operation, const ChainView& view, std::size_t entry);

}  // namespace korvane::wallet
