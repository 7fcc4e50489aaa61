#pragma once

#include "chain/addresses/full_address.hpp"
#include "desktop/wallet/records/payment_journal.hpp"

// Who gets a payment. The journal doesn't say it; this lets the user read the whole address once
// more before a payment is sent again. Bound to the payment: nobody can put another one in its
// place.
namespace korvane::wallet {

Result<> save_review(const SealedRecords& records, const JournalEntry& payment,
                     const addresses::AddressBytes& recipient);
Result<addresses::AddressBytes> load_review(const SealedRecords& records,
                                            const JournalEntry& payment);

}  // namespace korvane::wallet
