#pragma once

#include "desktop/wallet/records/sealed_records.hpp"

// Records of payments that other programs prepare with this wallet. They are never written here.
// As long as one exists, its coins are spoken for, and nobody here knows which these are.
namespace korvane::wallet {

// Whether none stands in the way of a payment.
Result<bool> payments_allowed(const WalletFolder& folder);

// Whether a plan of batches is being changed elsewhere. Then the index must stay as it is.
Result<bool> has_foreground_replan(const WalletFolder& folder);
Result<> require_foreground_replan_clear(const WalletFolder& folder);
// Whether that is about this batch.
Result<bool> has_staged_foreground_payment(const SealedRecords& records, const Id& batch);

}  // namespace korvane::wallet
