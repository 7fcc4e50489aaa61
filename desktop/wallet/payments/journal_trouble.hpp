#pragma once

#include "desktop/wallet/channel/computer_trouble.hpp"
#include "desktop/wallet/payments/engine.hpp"
#include "desktop/wallet/records/wallet_folder.hpp"

namespace korvane::wallet {

// Logs why the payment records cannot be used, and returns the word for the user. Nothing may be
// paid then. The word is the same for all causes except those that users can fix themselves.
inline Word journal_trouble(const WalletFolder& folder, const Error& error) {
  folder.log("payment_journal: " + error.text);
  return error.for_user ? error.cause : "payment_journal";
}

// Like `journal_trouble`, for a record that cannot be read. Then only the recovery words help,
// unless this computer is the cause.
inline Word unreadable_journal(const WalletFolder& folder, const Error& error) {
  const Word word = journal_trouble(folder, error);
  return error.cause.empty() ? "payment_journal_damaged" : word;
}

// Shows in the summary that the payment records cannot be read.
inline void show_unreadable(Summary& summary, const Error& error) {
  summary.payments_paused = true;
  if (error.cause.empty()) summary.payment_records_unreadable = true;
  if (error.for_user) summary.payment_records_trouble = trouble_sentence(error.cause);
}

template <class T>
WordResult<T> or_journal_trouble(const WalletFolder& folder, Result<T> result) {
  return map_error(std::move(result),
                   [&](const Error& error) { return journal_trouble(folder, error); });
}

}  // namespace korvane::wallet
