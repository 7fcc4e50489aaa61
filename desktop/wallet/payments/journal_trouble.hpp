#pragma once

#include "desktop/wallet/channel/computer_trouble.hpp"
#include "desktop/wallet/payments/engine.hpp"
#include "desktop/wallet/records/wallet_folder.hpp"

namespace korvane::wallet {

// The records about payments cannot be used, so nothing may be paid. The user reads one sentence
// for all causes but those that he can mend; the wallet's log has them.
inline Word journal_trouble(const WalletFolder& folder, const Error& error) {
  folder.log("payment_journal: " + error.text);
  return trouble_sentence(error.cause) ? error.cause : "payment_journal";
}

// The same of a record that cannot be read. Only its owner's recovery words help then, unless this
// machine is to blame.
inline Word unreadable_journal(const WalletFolder& folder, const Error& error) {
  const Word word = journal_trouble(folder, error);
  return error.cause.empty() ? "payment_journal_damaged" : word;
}

// The same for the window.
inline void show_unreadable(Summary& summary, const Error& error) {
  summary.payments_paused = true;
  if (error.cause.empty()) summary.payment_records_unreadable = true;
  if (auto sentence = trouble_sentence(error.cause)) summary.payment_records_trouble = sentence;
}

template <class T>
WordResult<T> or_journal_trouble(const WalletFolder& folder, Result<T> result) {
  return map_error(std::move(result),
                   [&](const Error& error) { return journal_trouble(folder, error); });
}

}  // namespace korvane::wallet
