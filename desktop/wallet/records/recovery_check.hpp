#pragma once

#include "desktop/wallet/records/sealed_records.hpp"

namespace korvane::wallet {

// Whether the records in a wallet's folder are those of the wallet that somebody wants to put there
// with his recovery words. Fails only if there are records and none of them opens: one that does
// proves the words, and damaged ones must not keep the owner out.
Result<> check_recovery_records(const SealedRecords& records);

}  // namespace korvane::wallet
