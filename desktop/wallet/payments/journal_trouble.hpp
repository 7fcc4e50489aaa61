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

// The same of a record that cannot be read. Only its owner's recovery words help then, unless this
// machine is to blame.
inline Word unreadable_journal(const WalletFolder& folder, const Error& error) {
  const Word word = journal_trouble(folder, error);
  return error.cause.empty() ? "payment_journal_damaged" : word;
}

template <class T>
WordResult<T> or_journal_trouble(const WalletFolder& folder, Result<T> result) {
  return map_error(std::move(result),
                   [&](const Error& error) { return journal_trouble(folder, error); });
}

}  // namespace korvane::wallet
