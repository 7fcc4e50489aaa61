#pragma once

#include "desktop/wallet/payments/engine.hpp"

// What a worker asks the application, which shows panels to the user. "unavailable" if that has
// gone.
namespace korvane::wallet {

// Passwords and words. Nothing: the user has cancelled.
WordResult<std::optional<SecretBytes>> ask(const Channel& channel, Tag question);
// Whether he agrees to what he reads.
WordResult<bool> confirm_payment(const Channel& channel, const SecretBytes& text);
WordResult<bool> confirm_replacement(const Channel& channel);
// Whether he has written down the words. "back_up" if he has not. False if he has cancelled.
WordResult<bool> confirm_backup(const Channel& channel, const SecretBytes& words);

// What becomes of payments that another computer has queued.
QueueAnswer ask_about_queue(const Channel& channel, const QueueQuestion& question);

// Whether the wallet is still open.
bool still_allowed(const Channel& channel);
// Whether the recipient's short address still says what the user has seen.
WordResult<bool> review_recipient(const Channel& channel, const std::string& full_address,
                                  const ShortRecipientReview& review);

// A text that the application has sent along.
WordResult<SecretBytes> read_request(const Channel& channel);

}  // namespace korvane::wallet
