#include "node/local_services/mailbox/operations_commands.hpp"

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/json/json.hpp"
#include "node/local_services/mailbox/mailbox_files.hpp"
#include "node/local_services/mailbox/operations_request.hpp"
#include "node/service_files/run/genesis_file.hpp"
#include "node/service_files/run/local_file.hpp"
#include "node/service_files/run/run_identity.hpp"
#include "node/service_files/run/stop_request.hpp"

namespace korvane::local_services::operations {

namespace {

// How old the node's status may be, and how far ahead of the clock, in milliseconds. The node
// writes its status every two seconds.
constexpr std::uint64_t OLDEST_STATUS = 15'000, MOST_AHEAD = 1'000;

// Whether the node that has written this status now makes the block that the request is for.
bool fits(const JsonValue& status, const Request& request, std::uint64_t height,
          std::uint64_t updated, std::uint64_t now) {
  const auto member = [&](std::string_view key) {
    const JsonValue* const value = status.find(key);
    return value == nullptr ? JsonValue() : *value;
  };
  const JsonValue phase = member("phase"), operations_error = member("operations_error");
  return member("schema_version").u64() == 2 && member("run_id").text() == request.run_id &&
         member("tip").text() == request.parent && member("height").u64() == height - 1 &&
         member("genesis_id").text() == request.genesis &&
         member("network_id").text() == request.network &&
         member("mining_enabled").boolean() == true && member("ready").boolean() == true &&
         operations_error.is_null() && phase.text() && phase.text() != "error" &&
         phase.text() != "stopping" && phase.text() != "stopped" &&
         updated + OLDEST_STATUS >= now && updated <= now + MOST_AHEAD;
}

Result<> check_free(const MailboxFiles& files, const std::string& run_id) {
  const bool waits = KORVANE_TRY(files.present(REQUEST, MOST_REQUEST));
  if (waits) return fail("operations single request slot occupied");
  const auto bytes = KORVANE_TRY(files.read(RESULT, MOST_RESULT));
  if (!bytes) return {};
  const JsonValue last = KORVANE_TRY(canonical(*bytes, MOST_RESULT));
  const JsonValue* const run = last.find("run_id");
  const JsonValue* const outcome = last.find("outcome");
  if (run != nullptr && run->text() == run_id && outcome != nullptr &&
      outcome->text() == "preparing") {
    return fail("operations request is already active");
  }
  return {};
}

}  // namespace

Result<JsonValue> submit(const std::string& directory, const std::string& bundle_file,
                         const Place& place, const std::string& genesis, const Clock& clock) {
  const auto loaded = KORVANE_TRY(service_files::load_genesis(directory, genesis));
  const Id& network_id = loaded.rules().network_id;
  KORVANE_TRY(identity(place.run_id));
  KORVANE_TRY(identity(place.parent_id));
  const std::uint64_t at = KORVANE_TRY(height(place.height));
  const Bytes bytes =
      KORVANE_TRY(service_files::read_local_file(bundle_file, system::Access::any, MOST_BUNDLE,
                                                 "explicit public operations bundle read failed"));
  JsonValue bundle = KORVANE_TRY(canonical(bytes, MOST_BUNDLE));
  const Request request{std::move(bundle),  genesis,         place.height,
                        to_hex(network_id), place.parent_id, place.run_id};
  KORVANE_TRY(Bundle::decode(request.bundle, network_id, at));

  const auto files = KORVANE_TRY(MailboxFiles::open(directory));
  const auto lock = KORVANE_TRY(files.lock());
  const JsonValue status = KORVANE_TRY(service_files::exported_status(directory));
  const std::uint64_t now = KORVANE_TRY(service_files::unix_ms(clock));
  const JsonValue* const updated = status.find("updated_unix_ms");
  if (updated == nullptr || !updated->u64()) return fail("fresh resident status required");
  if (!fits(status, request, at, *updated->u64(), now)) {
    return fail("fresh mining status with exact run, parent and next height required");
  }
  KORVANE_TRY(check_free(files, place.run_id));

  const std::string text = request.encode();
  const Outcome queued{to_hex(crypto::Hasher().update(bytes_of(text)).finish()),
                       place.run_id,
                       place.height,
                       "queued",
                       {}};
  // Writes the result first. Otherwise it could overwrite the outcome of a request that the node
  // has already taken.
  KORVANE_TRY(files.replace(RESULT, bytes_of(to_json(queued.json())), MOST_RESULT));
  KORVANE_TRY(files.replace(REQUEST, bytes_of(text), MOST_REQUEST));
  return queued.json();
}

Result<JsonValue> result(const std::string& directory, const std::string& run_id) {
  KORVANE_TRY(identity(run_id));
  const auto files = KORVANE_TRY(MailboxFiles::open(directory));
  const auto lock = KORVANE_TRY(files.lock());
  const auto bytes = KORVANE_TRY(files.read(RESULT, MOST_RESULT));
  if (!bytes) return fail("operations result unavailable");
  JsonValue last = KORVANE_TRY(canonical(*bytes, MOST_RESULT));
  const JsonValue* const run = last.find("run_id");
  if (run == nullptr || run->text() != run_id) {
    return fail("operations result belongs to another run");
  }
  const JsonValue* const outcome = last.find("outcome");
  if (outcome == nullptr || outcome->text() != "queued") return last;
  // If the request is missing, the command that queued it was killed before it wrote the request.
  const bool waits = KORVANE_TRY(files.present(REQUEST, MOST_REQUEST));
  if (waits) return last;
  JsonObject members = *last.object();
  std::ranges::find(members, "outcome", &JsonMember::key)->value = "interrupted";
  return members;
}

Result<JsonValue> set_template_refresh(const std::string& directory, bool enabled,
                                       const std::string& genesis) {
  KORVANE_TRY(service_files::load_genesis(directory, genesis));
  const auto files = KORVANE_TRY(MailboxFiles::open(directory));
  const auto lock = KORVANE_TRY(files.lock());
  KORVANE_TRY(enabled ? files.replace(TEMPLATE_REFRESH, {}, 0) : files.remove(TEMPLATE_REFRESH, 0));
  return JsonObject{{"enabled_on_next_run", enabled}};
}

}  // namespace korvane::local_services::operations
