#include "node/sync/network_status/network_status.hpp"

#include <algorithm>

#include "foundation/values/numbers/arithmetic.hpp"
#include "node/mesh/policy/network_policy.hpp"

namespace korvane::sync {

namespace {

constexpr std::string_view POISONED = "connection registry lock poisoned";
constexpr std::size_t MOST_CONNECTIONS = 8;  // without a mesh
constexpr std::uint32_t FULL_ROUND = 8;      // blocks
constexpr std::chrono::seconds FRESH{300};

bool fresh(Instant at, Instant now) { return elapsed(at, now) <= FRESH; }

}  // namespace

NetworkStatus::Connected::~Connected() {
  if (status_ == nullptr) return;
  status_->records_.lock_always()->connections.erase(peer_);
}

Result<NetworkStatus::Connected> NetworkStatus::admit(const Newcomer& newcomer) {
  const auto records = KORVANE_TRY(records_.lock(POISONED));
  auto& connections = records->connections;
  const bool vouched = newcomer.seed || pinned_.contains(newcomer.peer);
  const auto same_kind = std::ranges::count_if(connections, [&](const auto& other) {
    return vouched_for(other.first, other.second) == vouched;
  });
  const std::size_t room = vouched                 ? MOST_CONNECTIONS
                           : newcomer.mesh_version ? inbound_.value_or(0)
                                                   : 0;
  if (connections.contains(newcomer.peer) || static_cast<std::size_t>(same_kind) >= room) {
    return fail("duplicate or excessive established session");
  }
  Connection& connection = connections[newcomer.peer];
  connection.initiator = newcomer.initiator;
  connection.seed = newcomer.seed;
  connection.renewal_level = newcomer.mesh_version.value_or(0) >= 2 ? 1 : 0;
  return Connected(*this, newcomer.peer);
}

Result<bool> NetworkStatus::has_session(const Id& peer) {
  const auto records = KORVANE_TRY(records_.lock(POISONED));
  return records->connections.contains(peer);
}

Result<> NetworkStatus::complete_round(const Id& peer, std::uint32_t blocks,
                                       const std::optional<Head>& head) {
  const auto records = KORVANE_TRY(records_.lock(POISONED));
  const auto found = records->connections.find(peer);
  if (found == records->connections.end()) return fail("established session disappeared");
  Connection& connection = found->second;
  const Instant now = std::chrono::steady_clock::now();
  connection.last_complete = now;
  connection.caught_up = blocks < FULL_ROUND;
  connection.completed_head = connection.caught_up ? head : std::nullopt;
  if (connection.completed_head) records->round_evidence = {now, *connection.completed_head};
  const auto completed = checked_add(records->completed_rounds, 1);
  if (!completed) return fail("connection round counter exhausted");
  records->completed_rounds = *completed;
  return {};
}

void NetworkStatus::note_exit(std::string code) {
  records_.lock_always()->last_exit = std::move(code);
}

void NetworkStatus::invalid_mesh_data(const Id& peer) {
  constexpr mesh::policy::Limits LIMITS;  // while no policy is active
  guard_.invalid(peer, std::chrono::steady_clock::now(),
                 std::chrono::minutes(LIMITS.invalid_data_ban_minutes));
}

Result<NetworkStatus::Snapshot> NetworkStatus::snapshot() {
  const auto records = KORVANE_TRY(records_.lock(POISONED));
  const Instant now = std::chrono::steady_clock::now();
  Snapshot snapshot;
  snapshot.completed_rounds = records->completed_rounds;
  snapshot.last_exit = records->last_exit;
  snapshot.failed_lanes = records->failed_lanes;
  snapshot.last_lane_failure = records->last_lane_failure;
  for (const auto& [peer, kind] : records->lanes) {
    ++(kind == peers::LaneKind::headers ? snapshot.header_lanes : snapshot.body_lanes);
  }
  for (const auto& [peer, connection] : records->connections) {
    ++snapshot.connections;
    if (!connection.initiator) ++snapshot.inbound_connections;
    if (!connection.last_complete) continue;
    const auto age = elapsed(*connection.last_complete, now);
    snapshot.last_completed_round_age =
        std::min(snapshot.last_completed_round_age.value_or(age), age);
  }
  return snapshot;
}

Result<PeerReadiness> NetworkStatus::readiness_at(const Head& local, Instant now) {
  const auto records = KORVANE_TRY(records_.lock(POISONED));
  if (records->connections.empty()) {
    // Whoever has just lost the last peer goes on for a while.
    const auto& evidence = records->round_evidence;
    if (!evidence || !fresh(evidence->at, now)) return PeerReadiness::no_connected_peers;
    return evidence->head == local ? PeerReadiness::ready : PeerReadiness::peer_round_head_mismatch;
  }
  bool completed = false, lately = false, other_head = false, no_head = false;
  for (const auto& [peer, connection] : records->connections) {
    if (!connection.last_complete) continue;
    completed = true;
    if (!fresh(*connection.last_complete, now)) continue;
    lately = true;
    if (!connection.caught_up) continue;
    if (connection.completed_head == local) return PeerReadiness::ready;
    (connection.completed_head ? other_head : no_head) = true;
  }
  if (!completed) return PeerReadiness::no_completed_peer_round;
  if (!lately) return PeerReadiness::peer_round_stale;
  if (other_head) return PeerReadiness::peer_round_head_mismatch;
  if (no_head) return PeerReadiness::peer_round_head_unavailable;
  return PeerReadiness::peer_catchup_in_progress;
}

Result<bool> NetworkStatus::ready_at(const Head& local) {
  const PeerReadiness readiness =
      KORVANE_TRY(readiness_at(local, std::chrono::steady_clock::now()));
  return readiness == PeerReadiness::ready;
}

}  // namespace korvane::sync
