#pragma once

#include "desktop/wallet/channel/payment_status.hpp"
#include "desktop/wallet/records/verified_head.hpp"

namespace korvane::wallet {

// What a scan looks for.
struct TrackedPayment {
  Id statement;
  std::optional<VerifiedHead> prepared_head;  // it can only be included above that

  bool operator==(const TrackedPayment&) const = default;
};

// Payments and transactions of batches that may be on their way together.
inline constexpr std::size_t MOST_UNRESOLVED = 16;

inline constexpr std::string_view PAYMENT_JOURNAL_NAME = "payment";  // the file's extension

// A payment that the wallet has prepared and not forgotten yet.
struct JournalEntry {
  PaymentStatus status;
  Bytes packet;  // what is sent; empty once it is no longer needed
  std::optional<VerifiedHead> prepared_head;
  std::vector<std::string> inputs;  // commitments of the coins it spends
  std::optional<std::uint64_t> last_attempt_at;

  bool operator==(const JournalEntry&) const = default;

  Result<TrackedPayment> tracked() const;
};

// An entry without a head takes that of its packet, if that holds one. Empty without a file.
Result<std::vector<JournalEntry>> load_journal(const SealedRecords& records);
// Lets packets go until the journal fits into its file: those of the oldest payments in a block,
// and then those whose coins were spent elsewhere.
void make_room(std::vector<JournalEntry>& entries);
// Without `replace` it fails if there is a journal, which then was made since the caller looked.
Result<> save_journal(const SealedRecords& records, const std::vector<JournalEntry>& entries,
                      bool replace);

}  // namespace korvane::wallet
