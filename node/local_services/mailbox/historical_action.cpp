#include "node/local_services/mailbox/historical_action.hpp"

#include "foundation/values/json/json.hpp"

namespace korvane::local_services::historical {

namespace {

Result<Action> read_action(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_object(value));
  const std::string_view operation = KORVANE_TRY(fields.text("operation"));
  Action action;
  if (operation == "Header") {
    const auto height = KORVANE_TRY(fields.u64("height"));
    const auto tip = KORVANE_TRY(fields.byte_array<32>("tip"));
    action = Header{height, tip};
  } else if (operation == "Begin") {
    const JsonValue* request = KORVANE_TRY(fields.value("request"));
    auto read = KORVANE_TRY(history::read_request(*request));
    action = Begin{std::move(read)};
  } else {
    const auto capture_id = KORVANE_TRY(fields.byte_array<32>("capture_id"));
    if (operation == "Read") {
      history::Range range;
      range.object = KORVANE_TRY(fields.u64("object"));
      range.offset = KORVANE_TRY(fields.u64("offset"));
      range.length = KORVANE_TRY(fields.u64("length"));
      action = Read{capture_id, range};
    } else if (operation == "ReadBatch") {
      const JsonValue* list = KORVANE_TRY(fields.value("ranges"));
      if (list->array() == nullptr) return fail("invalid value of field `ranges`");
      std::vector<history::Range> ranges;
      for (const JsonValue& element : *list->array()) {
        const history::Range range = KORVANE_TRY(history::read_range(element));
        ranges.push_back(range);
      }
      action = ReadBatch{capture_id, std::move(ranges)};
    } else if (operation == "Close") {
      action = Close{capture_id};
    } else if (operation == "Cancel") {
      action = Cancel{capture_id};
    } else {
      return fail("unknown operation");
    }
  }
  KORVANE_TRY(fields.finish());
  return action;
}

Result<Envelope> read_envelope(ByteView bytes) {
  const JsonValue value = KORVANE_TRY(parse_json(bytes, MOST_REQUEST));
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  const auto version = KORVANE_TRY(fields.number<std::uint16_t>("version"));
  Envelope envelope;
  envelope.sequence = KORVANE_TRY(fields.u64("sequence"));
  const JsonValue* action = KORVANE_TRY(fields.value("action"));
  envelope.action = KORVANE_TRY(read_action(*action));
  KORVANE_TRY(fields.finish());
  if (version != 1 || envelope.sequence == 0) return fail("unknown version or no sequence");
  return envelope;
}

struct ToJson {
  JsonValue operator()(const Header& header) const {
    return JsonObject{
        {"operation", "Header"}, {"height", header.height}, {"tip", json_byte_array(header.tip)}};
  }
  JsonValue operator()(const Begin& begin) const {
    return JsonObject{{"operation", "Begin"}, {"request", to_json_value(begin.request)}};
  }
  JsonValue operator()(const Read& read) const {
    return JsonObject{{"operation", "Read"},
                      {"capture_id", json_byte_array(read.capture_id)},
                      {"object", read.range.object},
                      {"offset", read.range.offset},
                      {"length", read.range.length}};
  }
  JsonValue operator()(const ReadBatch& batch) const {
    JsonArray ranges;
    for (const history::Range& range : batch.ranges) ranges.push_back(to_json_value(range));
    return JsonObject{{"operation", "ReadBatch"},
                      {"capture_id", json_byte_array(batch.capture_id)},
                      {"ranges", std::move(ranges)}};
  }
  JsonValue operator()(const Close& close) const {
    return JsonObject{{"operation", "Close"}, {"capture_id", json_byte_array(close.capture_id)}};
  }
  JsonValue operator()(const Cancel& cancel) const {
    return JsonObject{{"operation", "Cancel"}, {"capture_id", json_byte_array(cancel.capture_id)}};
  }
};

}  // namespace

HistoryResult<Envelope> Envelope::decode(ByteView bytes) {
  if (bytes.empty() || bytes.size() > MOST_REQUEST) {
    return std::unexpected(history::Error::capacity_exceeded);
  }
  return or_error(read_envelope(bytes), history::Error::context_mismatch);
}

std::string Envelope::encode() const {
  return to_json(JsonObject{
      {"version", 1U}, {"sequence", sequence}, {"action", std::visit(ToJson(), action)}});
}

}  // namespace korvane::local_services::historical
