#pragma once

#include "desktop/wallet/payments/operation.hpp"

namespace korvane::wallet {

// Brings a wallet up to date and says what it has. The whole history goes into its pages, and the
// summary is kept for the next opening. If nobody has asked for it (`silent`), payments that wait
// are sent again, and batches go on.
//
// Whatever is damaged or contradictory in the records about payments: the money is shown. It is
// only not known then what of it can be spent.
Result<Summary> summarize(const OpenWallet& wallet, const PaymentMeans& means, bool silent);

}  // namespace korvane::wallet
