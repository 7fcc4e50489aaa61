#pragma once

#include <optional>

#include "node/peers/exchanges/peer.hpp"

// What two nodes of the mesh agree on. The side that asks uses two ids, `id` and the next one.
namespace korvane::peers {

// Selects what `wanted` and the peer's offer have in common; nothing if it knows no features.
Reply<std::optional<std::uint32_t>> probe_mesh_features(
    Peer& peer, std::uint64_t id, std::uint32_t wanted,
    std::chrono::seconds patience = Peer::REPLY_TIME);  // for each of the two answers
Reply<> send_mesh_feature_capabilities(Peer& peer, std::uint64_t id, std::uint32_t offered,
                                       std::uint32_t selected);
Reply<> select_mesh_features(Peer& peer, std::uint64_t id, std::uint32_t mask,
                             std::chrono::seconds patience = Peer::REPLY_TIME);
Reply<> confirm_mesh_features(Peer& peer, std::uint64_t id, std::uint32_t mask);
// For a session that takes over what another one has agreed on.
void adopt_features(Peer& peer, std::optional<std::uint32_t> mask);

// Both sides call it on a new connection that is to carry blocks only.
Reply<> negotiate_block_only(Peer& peer, std::uint16_t mesh_version, bool dialled,
                             const Deadline& deadline);

}  // namespace korvane::peers
