#include "desktop/wallet/session/refusals.hpp"

#include <algorithm>

#include "desktop/wallet/channel/computer_trouble.hpp"
#include "desktop/wallet/session/session.hpp"

namespace korvane::wallet {
namespace {

struct Refusal {
  std::string_view word;
  std::string_view code;
  std::string_view message;
};

constexpr Refusal REFUSALS[] = {
    {"already_exists", "WALLET_EXISTS", "An encrypted wallet already exists."},
    {"back_up", "WALLET_BACKUP", "Recovery confirmation did not match."},
    {"backup_destination", "WALLET_BACKUP_DESTINATION",
     "The backup could not be saved. Choose a new local filename and check any previous output."},
    {"backup_password", "WALLET_BACKUP_PASSWORD",
     "Use a distinct, strong password for the backup."},
    {"backup_verification", "WALLET_BACKUP_VERIFICATION",
     "The backup password, file integrity, or wallet identity could not be verified."},
    {"consolidation_fee_input", "WALLET_CONSOLIDATION_FEE_INPUT", "Enter a valid daily fee limit."},
    {"consolidation_fee_unavailable", "WALLET_CONSOLIDATION_FEE_UNAVAILABLE",
     "The shared consolidation settings could not be verified."},
    {"consolidation_fee_unconfirmed", "WALLET_CONSOLIDATION_FEE_UNCONFIRMED",
     "The change could not be confirmed. Reload the consolidation settings before saving again."},
    {"consolidation_manual_review_required", "WALLET_CONSOLIDATION_REVIEW_REQUIRED",
     "The consolidation could not continue. Review the current plan before confirming again."},
    {"invalid_password", "WALLET_PASSWORD",
     "The password did not meet policy or did not unlock this wallet."},
    {"invalid_recovery", "WALLET_RECOVERY", "The recovery words or checksum are invalid."},
    {"invalid_unlock", "WALLET_UNLOCK_PASSWORD",
     "The wallet could not be unlocked with that password. If you forgot it, choose Restore "
     "wallet."},
    {"metadata_anchor", "WALLET_METADATA_ANCHOR",
     "The address book could not be verified on this device."},
    {"metadata_input", "WALLET_METADATA_INPUT",
     "Check the address and field lengths before saving."},
    {"metadata_stale", "WALLET_METADATA_STALE",
     "The address book changed. Reopen it before editing."},
    {"payment_admission_pending", "WALLET_ADMISSION_PENDING",
     "This payment is saved. Korvane is checking its reservation."},
    {"payment_batch_id", "WALLET_PAYMENT_ID",
     "This ID is unavailable for those payment details. Check the saved payment before trying "
     "again."},
    {"payment_fee", "WALLET_FEE", "The fee changed. Refresh before sending."},
    {"payment_finality", "WALLET_FINALITY_PAUSED",
     "Reconnect before sending. Finality must be verified."},
    {"payment_funds", "WALLET_FUNDS",
     "There are not enough spendable funds for this payment and fee."},
    {"payment_journal", "WALLET_JOURNAL", "The private payment journal is unavailable."},
    {"payment_journal_damaged", "WALLET_JOURNAL_DAMAGED",
     "The payment records of this wallet cannot be read. Lock it, choose Restore wallet and enter "
     "the recovery words to pay again."},
    {"payment_journal_full", "WALLET_JOURNAL_FULL",
     "The payment records of this wallet are full. Once all payments are final, lock it, choose "
     "Restore wallet and enter the recovery words to pay again."},
    {"payment_may_leave", "WALLET_PAYMENT_MAY_LEAVE",
     "This payment may have been sent. Refresh the wallet before paying again."},
    {"payment_network", "WALLET_NETWORK",
     "The isolated chain could not be verified. Refresh and try again."},
    {"payment_output", "WALLET_PAYMENT_OUTPUT",
     "A recipient or change amount would be below the network minimum. Try a different amount."},
    {"payment_pending", "WALLET_PENDING", "A previous payment has not been verified on-chain."},
    {"payment_plan_limit", "WALLET_PAYMENT_PLAN_LIMIT",
     "Korvane could not determine the fewest transactions. Try a smaller amount or Send all "
     "spendable DUV."},
    {"payment_proof", "WALLET_PROOF", "Payment proof generation failed. No payment was submitted."},
    {"payment_recipient", "WALLET_RECIPIENT", "The resolved address could not be verified."},
    {"payment_reservation_changed", "WALLET_RESERVATION_CHANGED",
     "Spendable funds or fees changed. Review the payment again."},
    {"payment_reservations_unavailable", "WALLET_RESERVATIONS_UNAVAILABLE",
     "Shared reservations could not be verified. Refresh the wallet before sending."},
    {"payment_retry_review_unavailable", "WALLET_PAYMENT_REVIEW_UNAVAILABLE",
     "The original recipient cannot be verified for this payment. Refresh the wallet to check its "
     "status."},
    {"payment_short_conflict", "WALLET_SHORT_ADDRESS_MISMATCH",
     "Inconsistent short-address records. Payment blocked."},
    {"payment_short_pending", "WALLET_SHORT_ADDRESS_PROPAGATING",
     "The short address is still propagating. Use the full address or try again."},
    {"payment_short_recipient", "WALLET_SHORT_RECIPIENT",
     "The short address or fingerprint could not be verified."},
    {"payment_short_unavailable", "WALLET_SHORT_DIRECTORY_UNAVAILABLE",
     "The short-address directory is unavailable. Use the full address."},
    {"payment_single_limit", "WALLET_SINGLE_LIMIT",
     "This amount exceeds the current single-payment limit. Refresh and lower the amount."},
    {"recovery_mismatch", "WALLET_RECOVERY_MISMATCH",
     "The recovery words or account number could not be matched to the existing wallet records."},
};
static_assert(std::ranges::is_sorted(REFUSALS, {}, &Refusal::word));

CommandError error_of(const Refusal& refusal) {
  return {std::string(refusal.code), std::string(refusal.message)};
}

}  // namespace

CommandError refusal_of(std::string_view word) {
  if (word == "consolidation_fee_locked") return wallet_locked();
  if (auto sentence = trouble_sentence(word)) return {"WALLET_COMPUTER", *std::move(sentence)};
  const auto* const found = std::ranges::lower_bound(REFUSALS, word, {}, &Refusal::word);
  if (found == std::end(REFUSALS) || found->word != word) return wallet_unavailable();
  return error_of(*found);
}

std::vector<CommandError> all_refusals() {
  std::vector<CommandError> refusals;
  std::ranges::transform(REFUSALS, std::back_inserter(refusals), error_of);
  return refusals;
}

}  // namespace korvane::wallet
