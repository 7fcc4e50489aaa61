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

// Whether the queue of payments belongs to this computer. What another one has left unfinished is
// taken over or set aside, as the owner says. Before anything is added: that must not be set aside
// with the rest.
WordResult<bool> own_queue(PaymentOperation& operation, const ChainView& view);

}  // namespace korvane::wallet
