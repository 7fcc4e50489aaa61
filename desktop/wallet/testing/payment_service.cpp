#include "desktop/wallet/testing/payment_service.hpp"

#include "chain/ledger/blocks/fee_sidecar.hpp"
#include "desktop/wallet/services/submission.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::wallet {

using web_client::WebServer;

WebServer::Answer take_payment(const ledger::HistoryContext& context,
                               const WebServer::Request& request, const SubmitPayment& submit) {
  const auto has = [&](std::string_view name, std::string_view value) {
    return request.head.contains("\r\n" + std::string(name) + ": " + std::string(value) + "\r\n");
  };
  const ChainPin pin = ChainPin::of(context.binding());
  if (request.method != "POST" || !has("Content-Type", "application/octet-stream") ||
      !has("X-PELMIRA-Context", to_json(record_json(pin)))) {
    return {.status = 400};
  }
  const auto statement = submit(request.body);
  if (!statement || !has("X-PELMIRA-Statement", to_hex(*statement))) return {.status = 400};
  const JsonValue pinned = record_json(pin);
  JsonObject receipt = *pinned.object();
  receipt.push_back({"status", "pending"});
  receipt.push_back({"statement_id", to_hex(*statement)});
  receipt.push_back({"included", false});
  const std::string text = to_json(receipt);
  return {200, Bytes(text.begin(), text.end()), "application/json"};
}

Result<Id> statement_of(const ledger::HistoryContext& context, ByteView packet) {
  if (packet.size() < ledger::Sidecar::BYTES) return fail("the packet is too short");
  const Id& network = context.rules.network_id;
  const auto transaction = KORVANE_TRY(
      ledger::borrowed_envelope(packet.first(packet.size() - ledger::Sidecar::BYTES), network));
  return transaction.record.statement_id(network);
}

}  // namespace korvane::wallet
