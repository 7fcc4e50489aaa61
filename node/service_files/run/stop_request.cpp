#include "node/service_files/run/stop_request.hpp"

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/json/json.hpp"
#include "node/service_files/run/data_directory.hpp"
#include "node/service_files/run/publication.hpp"

namespace korvane::service_files {

namespace {

Result<std::string> stop_name(std::string_view run_id) {
  if (!from_hex<32>(run_id)) return fail("invalid stop request run identity");
  return "service-stop-" + std::string(run_id) + ".json";
}

JsonValue stop_request(std::string_view run_id) {
  return JsonObject{{"operation", "stop"}, {"run_id", run_id}, {"schema_version", 1U}};
}

Result<bool> requested_in(const system::PrivateDirectory& directory, std::string_view run_id) {
  const auto name = KORVANE_TRY(stop_name(run_id));
  const auto facts =
      KORVANE_TRY(or_text(directory.facts(name), "stop request metadata unavailable"));
  if (!facts) return false;
  const auto value = KORVANE_TRY(read_json(directory, name));
  if (sort_keys(value) != stop_request(run_id)) return fail("invalid run-bound stop request");
  return true;
}

Result<> write_stop_request(const std::string& path, std::string_view run_id) {
  const auto directory = KORVANE_TRY(open_directory(path));
  const auto name = KORVANE_TRY(stop_name(run_id));
  const auto there = [&]() -> Result<bool> {
    const auto requested = KORVANE_TRY(requested_in(directory, run_id));
    if (requested) {  // flushes for a writer that was killed before it could
      KORVANE_TRY(or_text(directory.flush(), "service directory durability failed"));
    }
    return requested;
  };
  const auto before = KORVANE_TRY(there());
  if (before) return {};
  const auto bytes = KORVANE_TRY(json_bytes(stop_request(run_id)));
  const auto published = publish_service_bytes(path, name, bytes_of(bytes), Existing::keep);
  if (published) return {};
  const auto meanwhile = KORVANE_TRY(there());  // another process may have written the request
  if (meanwhile) return {};
  return published;
}

}  // namespace

Result<JsonValue> exported_status(const std::string& directory) {
  const auto opened = KORVANE_TRY(open_directory(directory));
  return read_json(opened, "service-status.json");
}

Result<std::string> active_run(const JsonValue& status) {
  const auto* run_id = status.find("run_id");
  if (run_id == nullptr || !run_id->text()) return fail("service status has no run identity");
  const auto* phase = status.find("phase");
  const auto text = phase == nullptr ? std::nullopt : phase->text();
  if (!text || *text == "stopped" || *text == "error") {
    return fail("no active service run is exported");
  }
  return std::string(*run_id->text());
}

Result<> request_stop_expected(const std::string& directory, std::string_view run_id) {
  KORVANE_TRY(stop_name(run_id));
  const auto status = KORVANE_TRY(exported_status(directory));
  const auto running = KORVANE_TRY(active_run(status));
  if (running != run_id) {
    return fail("exported service run differs from the expected run identity");
  }
  return write_stop_request(directory, run_id);
}

Result<bool> stop_requested(const std::string& directory, std::string_view run_id) {
  const auto opened = KORVANE_TRY(open_directory(directory));
  return requested_in(opened, run_id);
}

}  // namespace korvane::service_files
