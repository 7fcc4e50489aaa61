#pragma once

#include <functional>

#include "chain/ledger/receipts/history_context.hpp"
#include "foundation/web_client/testing/web_server.hpp"

namespace korvane::wallet {

// Hands a packet to a node, and gives the payment's statement id.
using SubmitPayment = std::function<Result<Id>(ByteView packet)>;

// What a public wallet service answers to a payment: 400 if it is for another chain, or if nobody
// takes it.
web_client::WebServer::Answer take_payment(const ledger::HistoryContext& context,
                                           const web_client::WebServer::Request& request,
                                           const SubmitPayment& submit);

Result<Id> statement_of(const ledger::HistoryContext& context, ByteView packet);

}  // namespace korvane::wallet
