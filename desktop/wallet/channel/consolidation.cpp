#include "desktop/wallet/channel/consolidation.hpp"

#include <utility>

namespace korvane::wallet {
namespace {

std::unexpected<Error> unknown(std::string_view word) {
  return fail(fmt::format("unknown variant `{}`", word));
}

}  // namespace

JsonValue ConsolidationFeeSetting::to_json() const {
  if (std::holds_alternative<Disabled>(mode)) return JsonObject{{"mode", "disabled"}};
  if (std::holds_alternative<Uncapped>(mode)) return JsonObject{{"mode", "uncapped"}};
  return JsonObject{{"mode", "capped"}, {"limit_atoms", std::get<Capped>(mode).limit_atoms}};
}

Result<ConsolidationFeeSetting> ConsolidationFeeSetting::from_json(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_object(value));
  const auto mode = KORVANE_TRY(fields.text("mode"));
  if (mode == "disabled") return ConsolidationFeeSetting{Disabled{}};
  if (mode == "uncapped") return ConsolidationFeeSetting{Uncapped{}};
  if (mode != "capped") return unknown(mode);
  const auto limit = KORVANE_TRY(fields.text("limit_atoms"));
  KORVANE_TRY(fields.finish());
  return ConsolidationFeeSetting{Capped{std::string(limit)}};
}

JsonValue ConsolidationFeeRequest::to_json() const {
  if (std::holds_alternative<Read>(action)) return JsonObject{{"action", "read"}};
  if (std::holds_alternative<ReviewManual>(action)) {
    return JsonObject{{"action", "review_manual"}};
  }
  if (const auto* confirm = std::get_if<ConfirmManual>(&action)) {
    return JsonObject{{"action", "confirm_manual"}, {"plan_id", confirm->plan_id}};
  }
  return JsonObject{{"action", "save"}, {"settings", record_json(std::get<Save>(action).settings)}};
}

Result<ConsolidationFeeRequest> ConsolidationFeeRequest::from_json(const JsonValue& value) {
  const auto* list = value.array();
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  const auto word = KORVANE_TRY(fields.text("action"));
  const bool alone = word == "read" || word == "review_manual";
  if (!alone && word != "confirm_manual" && word != "save") return unknown(word);
  if (alone) {
    if (list != nullptr) KORVANE_TRY(fields.finish());
    return word == "read" ? ConsolidationFeeRequest{Read{}}
                          : ConsolidationFeeRequest{ReviewManual{}};
  }
  ConsolidationFeeRequest request;
  if (word == "save") {
    const auto* settings = KORVANE_TRY(fields.value("settings"));
    auto read = KORVANE_TRY(read_record<ConsolidationFeeSettings>(*settings));
    request.action = Save{std::move(read)};
  } else {
    const auto plan = KORVANE_TRY(fields.text("plan_id"));
    request.action = ConfirmManual{std::string(plan)};
  }
  KORVANE_TRY(fields.finish());
  return request;
}

}  // namespace korvane::wallet
