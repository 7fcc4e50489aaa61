#pragma once

#include "desktop/wallet/payments/engine.hpp"
#include "desktop/wallet/records/sealed_records.hpp"
#include "desktop/wallet/services/release_chain.hpp"

namespace korvane::wallet {

// Returns the names of payment records that cannot be read, or that are full although all their
// payments are final. There are two records: the journal and the batch index. While one of them is
// in this state, nothing may be paid. The caller holds the payment lock. Fails if this computer is
// the cause: the records are then intact and must not be given up.
WordResult<std::vector<std::string>> unreadable_records(const ReleaseChain& chain,
                                                        const SealedRecords& records);

}  // namespace korvane::wallet
