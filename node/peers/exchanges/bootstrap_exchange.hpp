#pragma once

#include <variant>

#include "node/peers/exchanges/peer.hpp"

// The start of a node without a chain.
namespace korvane::peers {

// Not an answer to the question, but no fault either.
struct NotAvailable {};
template <class T>
using Answer = std::variant<T, NotAvailable, Busy>;

struct BootstrapManifest {
  Bytes bytes;
  Budget::Reservation reservation;
};
struct BootstrapChunk {
  Bytes reply;
  Id chunk_digest;
  std::uint64_t total = 0;
  Budget::Reservation reservation;

  ByteView data() const { return ByteView(reply).subspan(bootstrap::REPLY_HEAD); }
};

Reply<Answer<BootstrapManifest>> fetch_bootstrap_manifest_before(
    Peer& peer, std::uint64_t id, const bootstrap::ManifestRequest& request,
    const Deadline& deadline);
Reply<Answer<BootstrapChunk>> fetch_bootstrap_chunk_before(Peer& peer, std::uint64_t id,
                                                           const bootstrap::ChunkRequest& request,
                                                           const Deadline& deadline);
Reply<Answer<BootstrapChunk>> fetch_bootstrap_range(Peer& peer, std::uint64_t id,
                                                    const bootstrap::RangeRequest& request,
                                                    const Deadline& deadline);

Reply<> send_bootstrap_manifest(Peer& peer, std::uint64_t id, ByteView manifest);
Reply<> send_bootstrap_chunk(Peer& peer, std::uint64_t id, const bootstrap::ChunkRequest& request,
                             const bootstrap::Chunk& chunk);
Reply<> send_bootstrap_range(Peer& peer, std::uint64_t id, const bootstrap::RangeRequest& request,
                             const bootstrap::Chunk& chunk);
Reply<> send_bootstrap_nothing(Peer& peer, std::uint64_t id);

}  // namespace korvane::peers
