#pragma once

#include "desktop/wallet/payments/engine.hpp"
#include "desktop/wallet/records/sealed_records.hpp"
#include "desktop/wallet/services/release_chain.hpp"

namespace korvane::wallet {

// Which of the two records that say what was paid exist and cannot be read, or are full while
// all payments in them are final. As long as there is one, nothing may be paid. Whoever has the
// payment lock may ask. Refuses where this machine is to blame: the records are sound, and must not
// be given up.
WordResult<std::vector<std::string>> unreadable_books(const ReleaseChain& chain,
                                                      const SealedRecords& records);

}  // namespace korvane::wallet
