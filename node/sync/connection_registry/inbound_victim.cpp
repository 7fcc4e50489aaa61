#include "node/sync/connection_registry/inbound_victim.hpp"

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <vector>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::sync {

namespace {

constexpr std::size_t SAFE_GROUPS = 4;
constexpr std::size_t SAFE_SOURCES = 4;
constexpr std::size_t SAFE_FAST_PEERS = 8;

using Sessions = std::vector<const InboundSession*>;
using Counts = std::map<mesh::NetworkGroup, std::size_t>;

Counts by_group(const Sessions& sessions) {
  Counts counts;
  for (const auto* session : sessions) ++counts[session->network_group];
  return counts;
}

class Protected {
 public:
  explicit Protected(std::size_t most) : most_(most) {}

  void add(const InboundSession& session) {
    if (ordinals_.size() < most_) ordinals_.insert(session.ordinal);
  }
  bool contains(const InboundSession* session) const {
    return ordinals_.contains(session->ordinal);
  }

 private:
  const std::size_t most_;
  std::set<std::uint64_t> ordinals_;
};

void protect_rare_groups(Protected& safe, Sessions sessions) {
  const Counts counts = by_group(sessions);
  std::ranges::sort(sessions, {}, [&](const auto* session) {
    return std::pair(counts.at(session->network_group), session->ordinal);
  });
  std::set<mesh::NetworkGroup> seen;
  for (const auto* session : sessions) {
    if (seen.size() == SAFE_GROUPS) return;
    if (seen.insert(session->network_group).second) safe.add(*session);
  }
}

// Protects the `most` sessions with the lowest values. Sessions without a value are not protected.
template <class Value>
void protect_best(Protected& safe, Sessions sessions, std::size_t most, Value value) {
  std::erase_if(sessions, [&](const auto* session) { return !value(*session); });
  std::ranges::stable_sort(sessions, {},
                           [&](const InboundSession* session) { return *value(*session); });
  for (const auto* session : sessions) {
    if (most-- == 0) return;
    safe.add(*session);
  }
}

}  // namespace

std::optional<std::uint64_t> inbound_victim(std::span<const InboundSession> sessions,
                                            const FixedBytes<32>& key) {
  if (sessions.empty()) return std::nullopt;
  Sessions all;
  for (const InboundSession& session : sessions) all.push_back(&session);
  std::ranges::sort(all, {}, &InboundSession::ordinal);

  Protected safe(all.size() - 1);
  for (std::size_t i = 0; i < all.size() / 2; ++i) safe.add(*all[i]);
  protect_rare_groups(safe, all);
  protect_best(safe, all, SAFE_SOURCES, [](const InboundSession& session) {
    using Age = std::optional<std::chrono::nanoseconds>;  // negated: the latest is first
    return session.last_delivery ? Age(-session.last_delivery->time_since_epoch()) : Age();
  });
  protect_best(safe, all, SAFE_FAST_PEERS,
               [](const InboundSession& session) { return session.round_time; });

  std::erase_if(all, [&](const auto* session) { return safe.contains(session); });
  const Counts counts = by_group(all);
  std::size_t most = 0;
  for (const auto& [group, count] : counts) most = std::max(most, count);
  std::erase_if(all, [&](const auto* session) { return counts.at(session->network_group) < most; });
  const auto draw = [&key](const InboundSession* session) {
    std::array<std::uint8_t, 8> ordinal;
    store_le(ordinal.data(), session->ordinal);
    return crypto::keyed_blake3(key.bytes, {ordinal});
  };
  return (*std::ranges::min_element(all, {}, draw))->ordinal;
}

std::optional<std::uint64_t> next_to_leave(std::span<const InboundSession> sessions,
                                           const mesh::NetworkGroup& arrival, bool waits) {
  Sessions all;
  for (const InboundSession& session : sessions) all.push_back(&session);
  std::ranges::sort(all, {}, &InboundSession::ordinal);
  Counts counts = by_group(all);
  const std::size_t own = counts[arrival];

  // Groups with more places than the arrival's must yield at any time. Otherwise peers that
  // reconnect at once would keep out all others.
  const InboundSession* victim = nullptr;
  std::size_t most = own + 1;
  for (const InboundSession* session : all) {
    const std::size_t count = counts.at(session->network_group);
    if (session->delivers || count < most || count <= own + 1) continue;
    victim = session;  // the latest of the largest group is chosen
    most = count;
  }
  if (victim != nullptr) return victim->ordinal;

  if (waits) return std::nullopt;
  const auto useful = [](const InboundSession* session) {
    return session->last_delivery.value_or(session->arrived);
  };
  for (const InboundSession* session : std::span(all).subspan(all.size() / 2)) {
    const bool may_stay =
        !session->had_turn || session->delivers ||
        (session->network_group != arrival && counts.at(session->network_group) <= own);
    if (may_stay || (victim != nullptr && useful(victim) <= useful(session))) continue;
    victim = session;
  }
  return victim == nullptr ? std::nullopt : std::optional(victim->ordinal);
}

}  // namespace korvane::sync
