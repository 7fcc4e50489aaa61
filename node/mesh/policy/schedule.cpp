#include "node/mesh/policy/schedule.hpp"

#include <algorithm>

#include "foundation/system/files/paths.hpp"
#include "foundation/values/json/fields.hpp"
#include "foundation/values/json/json.hpp"
#include "node/service_files/run/local_file.hpp"
#include "node/service_files/run/publication.hpp"

namespace korvane::mesh::policy {

namespace {

constexpr std::string_view FILE_NAME = "mesh-network-policy.json";
constexpr std::uint64_t MOST_FILE_BYTES = 196'736;

struct Stored {
  std::optional<Packet> active;
  std::optional<Packet> pending;
};

Outcome<Stored> read_stored(ByteView bytes) {
  const auto value = KORVANE_TRY(or_error(parse_json(bytes, MOST_FILE_BYTES), Error::malformed));
  auto fields = KORVANE_TRY(or_error(JsonFields::of_record(value), Error::malformed));
  Stored stored;
  if (const auto* active = fields.optional("active")) {
    stored.active = KORVANE_TRY(Packet::from_json(*active));
  }
  if (const auto* pending = fields.optional("pending")) {
    stored.pending = KORVANE_TRY(Packet::from_json(*pending));
  }
  KORVANE_TRY(or_error(fields.finish(), Error::malformed));
  return stored;
}

Outcome<std::optional<Verified>> verify(const std::optional<Packet>& packet,
                                        const identity::PeerBinding& binding,
                                        const ledger::ActiveRoster& roster) {
  if (!packet) return std::nullopt;
  auto verified = Verified::decode(packet->encode(), binding, roster);
  // If the signers have changed since this policy was stored, the node runs without a policy until
  // the new signers sign one.
  const bool former =
      !verified && verified.error() == Error::foreign && packet->values.of_network(binding);
  if (former) return std::nullopt;
  if (!verified) return std::unexpected(verified.error());
  return *std::move(verified);
}

JsonValue json(const std::optional<Verified>& policy) {
  return policy ? policy->packet().json() : JsonValue();
}

}  // namespace

Outcome<> Schedule::accept(Verified policy, std::uint64_t height, const ConfirmedRoutes& routes) {
  const std::optional<Verified>& newest = pending_ ? pending_ : active_;
  if (newest && policy.values().sequence <= newest->values().sequence) {
    return std::unexpected(Error::already_seen);
  }
  const auto confirmed = [&](const Verified::Seed& seed) {
    return routes.contains({seed.first, seed.second.fingerprint()});
  };
  if (!policy.bootstrap().empty() && std::ranges::none_of(policy.bootstrap(), confirmed)) {
    return std::unexpected(Error::bootstrap_unconfirmed);
  }
  pending_ = std::move(policy);
  advance(height);
  return {};
}

bool Schedule::advance(std::uint64_t height) {
  if (!pending_ || height < pending_->values().effective_height) return false;
  active_ = std::exchange(pending_, std::nullopt);
  return true;
}

Outcome<PersistentSchedule> PersistentSchedule::open(std::string directory,
                                                     const identity::PeerBinding& binding,
                                                     const ledger::ActiveRoster& roster,
                                                     std::uint64_t height) {
  const std::string path = directory + "/" + std::string(FILE_NAME);
  PersistentSchedule opened(std::move(directory), {});
  const auto facts = system::facts_at(path);
  if (!facts && facts.error().missing()) return opened;
  const auto bytes = KORVANE_TRY(
      or_error(service_files::read_local_file(path, system::Access::closed, MOST_FILE_BYTES, ""),
               Error::unavailable));
  const Stored stored = KORVANE_TRY(read_stored(bytes));
  Schedule& schedule = opened.schedule_;
  schedule.active_ = KORVANE_TRY(verify(stored.active, binding, roster));
  schedule.pending_ = KORVANE_TRY(verify(stored.pending, binding, roster));
  if (schedule.active_ && schedule.pending_ &&
      schedule.active_->values().sequence >= schedule.pending_->values().sequence) {
    return std::unexpected(Error::already_seen);
  }
  KORVANE_TRY(opened.advance(height));
  return opened;
}

Outcome<> PersistentSchedule::accept(Verified policy, std::uint64_t height,
                                     const ConfirmedRoutes& routes) {
  Schedule next = schedule_;
  KORVANE_TRY(next.accept(std::move(policy), height, routes));
  return persist(std::move(next));
}

Outcome<> PersistentSchedule::advance(std::uint64_t height) {
  if (!pending() || height < pending()->values().effective_height) return {};
  Schedule next = schedule_;
  next.advance(height);
  return persist(std::move(next));
}

Outcome<> PersistentSchedule::persist(Schedule schedule) {
  const std::string text = to_json(
      JsonObject{{"active", json(schedule.active())}, {"pending", json(schedule.pending())}});
  KORVANE_TRY(or_error(service_files::publish_service_bytes(directory_, FILE_NAME, bytes_of(text)),
                       Error::unavailable));
  schedule_ = std::move(schedule);
  return {};
}

}  // namespace korvane::mesh::policy
