#pragma once

#include "desktop/wallet/payments/operation.hpp"

// A payment in as many transactions as it needs, from its confirmation to the chain. What is
// confirmed is written down with all its coins, and its first part sent at once; the refreshes of
// the wallet then send one part after the other.
namespace korvane::wallet {

// After which a payment that is in no block is sent again.
inline constexpr std::uint64_t RETRY_SECONDS = 600;

// Confirming the same once more changes nothing, and asks nobody.
WordResult<std::optional<QueuedBatch>> send_batch(const OpenWallet& wallet,
                                                  const PaymentMeans& means,
                                                  const BatchRequest& request,
                                                  const ConfirmBatch& confirm);
WordResult<std::optional<QueuedBatch>> lookup_batch(const OpenWallet& wallet,
                                                    const PaymentMeans& means, std::string_view id);

// Proves and sends the first part of a batch that was just written down, unless too many others are
// on their way. What fails here is left to the refreshes.
Result<> begin_batch(PaymentOperation& operation, const ChainView& view, const Id& batch);

// When something is to be done for batches next, in seconds since 1970.
using NextStep = std::optional<std::uint64_t>;

// Sends one transaction again that has waited for so long, or else proves and sends the next
// part. Only if payments are allowed, and finality is not paused.
Result<NextStep> advance_batches(PaymentOperation& operation, const ChainView& view);

}  // namespace korvane::wallet
