#include "node/peers/exchanges/bootstrap_exchange.hpp"

#include <array>
#include <utility>

#include "foundation/values/numbers/arithmetic.hpp"
#include "node/peers/exchanges/upload_exchange.hpp"

namespace korvane::peers {

using namespace std::chrono_literals;
using bootstrap::MOST_DATA;
using bootstrap::MOST_MANIFEST_BYTES;
using bootstrap::REPLY_HEAD;

namespace {

constexpr std::array NOTHING{static_cast<std::uint8_t>(Tag::nothing)};

bool is_busy(ByteView payload) {
  return !payload.empty() && payload[0] == static_cast<std::uint8_t>(Tag::busy);
}

Reply<Answer<BootstrapChunk>> receive_chunk(
    Peer& peer, std::uint64_t id, ByteView question, std::uint32_t data_length,
    const Deadline& deadline,
    const std::function<std::optional<bootstrap::Chunk>(ByteView)>& decode) {
  const auto most = narrow<std::uint32_t>(REPLY_HEAD + data_length);
  auto reservation = KORVANE_TRY(peer.reserve(most));
  KORVANE_TRY(peer.send_before(id, question, deadline));
  auto message = KORVANE_TRY(peer.receive_reply(id, deadline, most));
  if (equal(message.payload, NOTHING)) return NotAvailable{};
  if (is_busy(message.payload)) {
    const Busy busy = KORVANE_TRY(peer.decode_busy(message.payload, Busy::CHUNK));
    return busy;
  }
  const auto chunk = decode(message.payload);
  if (!chunk) return std::unexpected(Code::rejected);
  return BootstrapChunk{std::move(message.payload), chunk->chunk_digest, chunk->total,
                        std::move(reservation)};
}

}  // namespace

Reply<Answer<BootstrapManifest>> fetch_bootstrap_manifest_before(
    Peer& peer, std::uint64_t id, const bootstrap::ManifestRequest& request,
    const Deadline& deadline) {
  auto reservation = KORVANE_TRY(peer.reserve(MOST_MANIFEST_BYTES + 1));
  KORVANE_TRY(peer.send_before(id, request.encode(), deadline));
  auto message = KORVANE_TRY(peer.receive_reply(id, deadline, MOST_MANIFEST_BYTES + 1));
  if (equal(message.payload, NOTHING)) return NotAvailable{};
  if (is_busy(message.payload)) {
    const Busy busy = KORVANE_TRY(peer.decode_busy(message.payload, Busy::MANIFEST));
    return busy;
  }
  if (message.payload.size() < 2 ||
      message.payload[0] != static_cast<std::uint8_t>(Tag::manifest)) {
    return std::unexpected(Code::rejected);
  }
  message.payload.erase(message.payload.begin());
  return BootstrapManifest{std::move(message.payload), std::move(reservation)};
}

Reply<Answer<BootstrapChunk>> fetch_bootstrap_chunk_before(Peer& peer, std::uint64_t id,
                                                           const bootstrap::ChunkRequest& request,
                                                           const Deadline& deadline) {
  if (!request.valid()) return std::unexpected(Code::capacity);
  return receive_chunk(peer, id, request.encode(), request.maximum, deadline,
                       [&](ByteView payload) { return bootstrap::decode_chunk(payload, request); });
}

Reply<Answer<BootstrapChunk>> fetch_bootstrap_range(Peer& peer, std::uint64_t id,
                                                    const bootstrap::RangeRequest& request,
                                                    const Deadline& deadline) {
  if (!peer.has(RANGES)) return std::unexpected(Code::rejected);
  if (!request.valid()) return std::unexpected(Code::capacity);
  return receive_chunk(peer, id, request.encode(), request.length, deadline,
                       [&](ByteView payload) { return bootstrap::decode_range(payload, request); });
}

Reply<> send_bootstrap_nothing(Peer& peer, std::uint64_t id) { return peer.send(id, NOTHING); }

namespace {

Reply<> send_bootstrap_payload(Peer& peer, std::uint64_t id, std::uint8_t kind, ByteView head,
                               ByteView data) {
  auto charge = reserve_upload(peer, UploadClass::bootstrap, data.size());
  if (!charge) {
    if (!peer.has(BUSY_REPLIES)) return send_bootstrap_nothing(peer, id);
    const auto retry = std::chrono::ceil<std::chrono::milliseconds>(charge.error());
    return peer.send_before(id, Busy{kind, 1, retry}.encode(), Deadline(2s));
  }
  KORVANE_TRY(peer.send_before(id, std::array{head, data}, Deadline(60s)));
  if (*charge) (*charge)->wrote(data.size());
  return {};
}

}  // namespace

Reply<> send_bootstrap_manifest(Peer& peer, std::uint64_t id, ByteView manifest) {
  if (manifest.empty() || manifest.size() > MOST_MANIFEST_BYTES) {
    return std::unexpected(Code::capacity);
  }
  return send_bootstrap_payload(peer, id, Busy::MANIFEST,
                                std::array{static_cast<std::uint8_t>(Tag::manifest)}, manifest);
}

Reply<> send_bootstrap_chunk(Peer& peer, std::uint64_t id, const bootstrap::ChunkRequest& request,
                             const bootstrap::Chunk& chunk) {
  if (request.maximum == 0 || request.maximum > MOST_DATA) return std::unexpected(Code::capacity);
  if (!request.valid() || request.data_length(chunk.total) != chunk.data.size()) {
    return std::unexpected(Code::rejected);
  }
  return send_bootstrap_payload(peer, id, Busy::CHUNK, bootstrap::encode_chunk_head(request, chunk),
                                chunk.data);
}

Reply<> send_bootstrap_range(Peer& peer, std::uint64_t id, const bootstrap::RangeRequest& request,
                             const bootstrap::Chunk& chunk) {
  if (request.length == 0 || request.length > MOST_DATA) return std::unexpected(Code::capacity);
  if (!peer.has(RANGES) || !request.valid() || chunk.total != request.total ||
      chunk.chunk_digest != request.chunk_digest || chunk.data.size() != request.length ||
      (request.object && request.object->digest == Id{})) {
    return std::unexpected(Code::rejected);
  }
  return send_bootstrap_payload(peer, id, Busy::CHUNK, bootstrap::encode_range_head(request),
                                chunk.data);
}

}  // namespace korvane::peers
