#pragma once

#include "desktop/wallet/payments/engine.hpp"
#include "desktop/wallet/records/wallet_folder.hpp"

namespace korvane::wallet {

// The records about payments cannot be used, so nothing may be paid. The user reads one sentence
// for all causes; the wallet's log has them.
inline Word journal_trouble(const WalletFolder& folder, const Error& error) {
  folder.log("payment_journal: " + error.text);
  return "payment_journal";
}

template <class T>
WordResult<T> or_journal_trouble(const WalletFolder& folder, Result<T> result) {
  return map_error(std::move(result),
                   [&](const Error& error) { return journal_trouble(folder, error); });
}

}  // namespace korvane::wallet
