#include "node/history/capture/request.hpp"

#include "chain/ledger/snapshots/genesis.hpp"
#include "chain/proofs/profile/profile_identity.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::history {

namespace {

constexpr std::uint32_t SECOND = 1'000'000'000;

JsonValue json_duration(const Duration& duration) {
  return JsonObject{{"secs", duration.seconds}, {"nanos", duration.nanoseconds}};
}

Result<Duration> read_duration(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Duration duration;
  duration.seconds = KORVANE_TRY(fields.u64("secs"));
  const std::uint32_t nanoseconds = KORVANE_TRY(fields.number<std::uint32_t>("nanos"));
  KORVANE_TRY(fields.finish());
  const auto seconds = checked_add(duration.seconds, std::uint64_t{nanoseconds / SECOND});
  if (!seconds) return fail("duration overflows");
  return Duration{*seconds, nanoseconds % SECOND};
}

Result<Identity> read_identity(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Identity identity;
  identity.release = KORVANE_TRY(fields.byte_array<32>("release"));
  identity.process_run = KORVANE_TRY(fields.byte_array<32>("process_run"));
  identity.executable = KORVANE_TRY(fields.byte_array<32>("executable"));
  identity.source_node = KORVANE_TRY(fields.byte_array<32>("source_node"));
  KORVANE_TRY(fields.finish());
  return identity;
}

Result<Context> read_context(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Context context;
  context.network = KORVANE_TRY(fields.byte_array<32>("network"));
  context.genesis = KORVANE_TRY(fields.byte_array<32>("genesis"));
  context.rules = KORVANE_TRY(fields.byte_array<32>("rules"));
  context.proof_profile = KORVANE_TRY(fields.byte_array<32>("proof_profile"));
  KORVANE_TRY(fields.finish());
  return context;
}

Result<U512> read_work(std::string_view text) {
  const auto bytes = from_hex<U512::BYTES>(text);
  if (!bytes) return fail("invalid work");
  return U512::from_be(*bytes);
}

Result<Target> read_target(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Target target;
  target.height = KORVANE_TRY(fields.u64("height"));
  target.tip = KORVANE_TRY(fields.byte_array<32>("tip"));
  const std::string_view work = KORVANE_TRY(fields.text("work"));
  target.work = KORVANE_TRY(read_work(work));
  target.execution = KORVANE_TRY(fields.byte_array<32>("execution"));
  KORVANE_TRY(fields.finish());
  return target;
}

JsonValue json_anchor(const Anchor& anchor) {
  return JsonObject{{"height", anchor.height},
                    {"id", json_byte_array(anchor.id)},
                    {"certificate", json_byte_array(anchor.certificate)},
                    {"witness", json_byte_array(anchor.witness)},
                    {"snapshot", json_byte_array(anchor.snapshot)}};
}

Result<Anchor> read_anchor(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Anchor anchor;
  anchor.height = KORVANE_TRY(fields.u64("height"));
  anchor.id = KORVANE_TRY(fields.byte_array<32>("id"));
  anchor.certificate = KORVANE_TRY(fields.byte_array<32>("certificate"));
  anchor.witness = KORVANE_TRY(fields.byte_array<32>("witness"));
  anchor.snapshot = KORVANE_TRY(fields.byte_array<32>("snapshot"));
  KORVANE_TRY(fields.finish());
  return anchor;
}

JsonValue json_limits(const Limits& limits) {
  return JsonObject{
      {"headers", limits.headers},           {"frame_bytes", limits.frame_bytes},
      {"object_bytes", limits.object_bytes}, {"memory_bytes", limits.memory_bytes},
      {"wall", json_duration(limits.wall)},  {"expiry", json_duration(limits.expiry)}};
}

Result<Limits> read_limits(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Limits limits;
  limits.headers = KORVANE_TRY(fields.u64("headers"));
  limits.frame_bytes = KORVANE_TRY(fields.u64("frame_bytes"));
  limits.object_bytes = KORVANE_TRY(fields.u64("object_bytes"));
  limits.memory_bytes = KORVANE_TRY(fields.u64("memory_bytes"));
  const JsonValue* wall = KORVANE_TRY(fields.value("wall"));
  limits.wall = KORVANE_TRY(read_duration(*wall));
  const JsonValue* expiry = KORVANE_TRY(fields.value("expiry"));
  limits.expiry = KORVANE_TRY(read_duration(*expiry));
  KORVANE_TRY(fields.finish());
  return limits;
}

}  // namespace

Context context_of(const ledger::Genesis& genesis) {
  return {genesis.rules().network_id, genesis.genesis_id(), genesis.rules_digest(),
          proofs::protocol_profile_fingerprint()};
}

JsonValue to_json_value(const Identity& identity) {
  return JsonObject{{"release", json_byte_array(identity.release)},
                    {"process_run", json_byte_array(identity.process_run)},
                    {"executable", json_byte_array(identity.executable)},
                    {"source_node", json_byte_array(identity.source_node)}};
}

JsonValue to_json_value(const Context& context) {
  return JsonObject{{"network", json_byte_array(context.network)},
                    {"genesis", json_byte_array(context.genesis)},
                    {"rules", json_byte_array(context.rules)},
                    {"proof_profile", json_byte_array(context.proof_profile)}};
}

JsonValue to_json_value(const Target& target) {
  return JsonObject{{"height", target.height},
                    {"tip", json_byte_array(target.tip)},
                    {"work", to_hex(target.work.to_be())},
                    {"execution", json_byte_array(target.execution)}};
}

JsonValue to_json_value(const Prefix& prefix) {
  return JsonObject{{"cache", json_byte_array(prefix.cache)},
                    {"target", to_json_value(prefix.target)}};
}

JsonValue to_json_value(const Request& request) {
  return JsonObject{
      {"version", request.version},
      {"request_id", json_byte_array(request.request_id)},
      {"identity", to_json_value(request.identity)},
      {"context", to_json_value(request.context)},
      {"target", to_json_value(request.target)},
      {"observation", json_byte_array(request.observation)},
      {"observation_source", json_byte_array(request.observation_source)},
      {"anchor", json_anchor(request.anchor)},
      {"prefix", request.prefix ? to_json_value(*request.prefix) : JsonValue(nullptr)},
      {"limits", json_limits(request.limits)}};
}

Result<Prefix> read_prefix(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Prefix prefix;
  prefix.cache = KORVANE_TRY(fields.byte_array<32>("cache"));
  const JsonValue* target = KORVANE_TRY(fields.value("target"));
  prefix.target = KORVANE_TRY(read_target(*target));
  KORVANE_TRY(fields.finish());
  return prefix;
}

Result<Request> read_request(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_record(value));
  Request request;
  request.version = KORVANE_TRY(fields.number<std::uint16_t>("version"));
  request.request_id = KORVANE_TRY(fields.byte_array<32>("request_id"));
  const JsonValue* identity = KORVANE_TRY(fields.value("identity"));
  request.identity = KORVANE_TRY(read_identity(*identity));
  const JsonValue* context = KORVANE_TRY(fields.value("context"));
  request.context = KORVANE_TRY(read_context(*context));
  const JsonValue* target = KORVANE_TRY(fields.value("target"));
  request.target = KORVANE_TRY(read_target(*target));
  request.observation = KORVANE_TRY(fields.byte_array<32>("observation"));
  request.observation_source = KORVANE_TRY(fields.byte_array<32>("observation_source"));
  const JsonValue* anchor = KORVANE_TRY(fields.value("anchor"));
  request.anchor = KORVANE_TRY(read_anchor(*anchor));
  if (const JsonValue* prefix = fields.optional("prefix")) {
    request.prefix = KORVANE_TRY(read_prefix(*prefix));
  }
  const JsonValue* limits = KORVANE_TRY(fields.value("limits"));
  request.limits = KORVANE_TRY(read_limits(*limits));
  KORVANE_TRY(fields.finish());
  return request;
}

}  // namespace korvane::history
