#include "desktop/wallet/channel/reply.hpp"

#include <utility>

namespace korvane::wallet {
namespace {

template <class... Functions>
struct Overloaded : Functions... {
  using Functions::operator()...;
};

JsonValue tagged(std::string_view status, std::string_view key, JsonValue payload) {
  return JsonObject{{"status", status}, {std::string(key), std::move(payload)}};
}

// Reads the one member that a reply has besides its status.
template <class Kind, class Record>
Result<Reply> read_payload(JsonFields& fields, std::string_view key) {
  const JsonValue* const value = KORVANE_TRY(fields.value(key));
  KORVANE_TRY(fields.finish());
  Record record = KORVANE_TRY(read_record<Record>(*value));
  return Kind{std::move(record)};
}

}  // namespace

JsonValue reply_json(const Reply& reply) {
  return std::visit(
      Overloaded{
          [](const reply::Open& open) {
            return tagged("open", "wallet", record_json(open.wallet));
          },
          [](const reply::Sent& sent) {
            return tagged("sent", "payment", record_json(sent.payment));
          },
          [](const reply::BatchQueued& queued) {
            return tagged("batch_queued", "payment", record_json(queued.payment));
          },
          [](const reply::BatchRead& read) {
            return tagged("batch_read", "payment",
                          read.payment ? record_json(*read.payment) : JsonValue());
          },
          [](const reply::ConsolidationFee& fee) {
            return tagged("consolidation_fee", "settings", record_json(fee.settings));
          },
          [](const reply::Cancelled&) { return JsonValue(JsonObject{{"status", "cancelled"}}); },
          [](const reply::Refused& refused) { return tagged("error", "code", refused.code); }},
      reply);
}

Result<Reply> read_reply(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_object(value));
  const std::string_view status = KORVANE_TRY(fields.text("status"));
  if (status == "open") return read_payload<reply::Open, PublicWallet>(fields, "wallet");
  if (status == "sent") return read_payload<reply::Sent, PaymentStatus>(fields, "payment");
  if (status == "batch_queued") {
    return read_payload<reply::BatchQueued, QueuedBatch>(fields, "payment");
  }
  if (status == "batch_read") {
    const JsonValue* const payment = fields.optional("payment");
    KORVANE_TRY(fields.finish());
    if (payment == nullptr) return reply::BatchRead{};
    QueuedBatch batch = KORVANE_TRY(read_record<QueuedBatch>(*payment));
    return reply::BatchRead{std::move(batch)};
  }
  if (status == "consolidation_fee") {
    return read_payload<reply::ConsolidationFee, ConsolidationFeeView>(fields, "settings");
  }
  if (status == "cancelled") return reply::Cancelled{};
  if (status == "error") {
    const std::string_view code = KORVANE_TRY(fields.text("code"));
    KORVANE_TRY(fields.finish());
    return reply::Refused{std::string(code)};
  }
  return fail("unknown status of a wallet reply");
}

}  // namespace korvane::wallet
