#pragma once

#include <optional>
#include <span>
#include <vector>

#include "node/peers/exchanges/peer.hpp"

// Headers, and what leads to them.
namespace korvane::peers {

Reply<BlockPosition> fetch_tip(Peer& peer, std::uint64_t id);
Reply<> send_tip(Peer& peer, std::uint64_t id, const BlockPosition& tip);

Reply<std::optional<ledger::Header>> fetch_header(Peer& peer, std::uint64_t id,
                                                  std::uint64_t height);
// Several at once. All questions go out before the first answer is read: one round trip. They have
// the numbers from `first_id` on.
Reply<std::vector<std::optional<ledger::Header>>> fetch_headers(
    Peer& peer, std::uint64_t first_id, std::span<const std::uint64_t> heights,
    const Deadline& deadline);
Reply<std::optional<ledger::Header>> fetch_header_by_id(Peer& peer, std::uint64_t id,
                                                        const BlockPosition& block);
Reply<> send_header(Peer& peer, std::uint64_t id, const ledger::Header& header);
Reply<> send_header_absent(Peer& peer, std::uint64_t id, std::uint64_t height);
Reply<> send_header_by_id_absent(Peer& peer, std::uint64_t id, const BlockPosition& block);

// Whether the peer can be asked by block id. It is asked once.
Reply<bool> probe_exact_blocks(Peer& peer, std::uint64_t id);
Reply<> send_exact_blocks(Peer& peer, std::uint64_t id, bool supported);

Reply<> send_announcements(Peer& peer, std::uint64_t id,
                           std::span<const Announcement> announcements, const Deadline& deadline);

// The end of a round of requests.
Reply<> send_round_done(Peer& peer, std::uint64_t id);
Reply<> receive_round_done_before(Peer& peer, std::uint64_t id, const Deadline& deadline);

}  // namespace korvane::peers
