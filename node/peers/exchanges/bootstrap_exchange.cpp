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

Reply<Bytes> encode_question(const Peer& peer, const BootstrapPart& part) {
  if (std::holds_alternative<bootstrap::RangeRequest>(part) && !peer.has(RANGES)) {
    return std::unexpected(Code::rejected);
  }
  return std::visit(
      [](const auto& request) -> Reply<Bytes> {
        if (!request.valid()) return std::unexpected(Code::capacity);
        return request.encode();
      },
      part);
}

std::uint32_t longest_reply(const BootstrapPart& part) {
  const auto* const range = std::get_if<bootstrap::RangeRequest>(&part);
  const std::uint32_t data =
      range != nullptr ? range->length : std::get<bootstrap::ChunkRequest>(part).maximum;
  return narrow<std::uint32_t>(REPLY_HEAD + data);
}

std::optional<bootstrap::Chunk> decode_reply(ByteView reply, const BootstrapPart& part) {
  if (const auto* const range = std::get_if<bootstrap::RangeRequest>(&part)) {
    return bootstrap::decode_range(reply, *range);
  }
  return bootstrap::decode_chunk(reply, std::get<bootstrap::ChunkRequest>(part));
}

Reply<Answer<BootstrapChunk>> receive_part(Peer& peer, std::uint64_t id, const BootstrapPart& part,
                                           const Deadline& deadline) {
  auto reservation = KORVANE_TRY(peer.reserve(longest_reply(part)));
  auto message = KORVANE_TRY(peer.receive_reply(id, deadline, longest_reply(part)));
  if (equal(message.payload, NOTHING)) return NotAvailable{};
  if (is_busy(message.payload)) {
    const Busy busy = KORVANE_TRY(peer.decode_busy(message.payload, Busy::CHUNK));
    return busy;
  }
  const auto chunk = decode_reply(message.payload, part);
  if (!chunk) return std::unexpected(Code::rejected);
  // Frees the memory that the answer did not need: most answers are short, and some callers hold
  // many of them.
  const std::uint64_t unused = longest_reply(part) - message.payload.size();
  KORVANE_TRY(reply(reservation.shrink_to(reservation.amount() - 3 * unused)));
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

Reply<> fetch_bootstrap_parts(
    Peer& peer, std::uint64_t first_id, std::span<const BootstrapPart> parts,
    const Deadline& deadline,
    const std::function<void(std::size_t, Answer<BootstrapChunk>)>& take) {
  std::vector<Bytes> questions;
  for (const BootstrapPart& part : parts) {
    auto question = KORVANE_TRY(encode_question(peer, part));
    questions.push_back(std::move(question));
  }
  for (std::size_t i = 0; i < parts.size(); ++i) {
    KORVANE_TRY(peer.send_before(first_id + i, questions[i], deadline));
  }
  for (std::size_t i = 0; i < parts.size(); ++i) {
    auto answer = KORVANE_TRY(receive_part(peer, first_id + i, parts[i], deadline));
    take(i, std::move(answer));
  }
  return {};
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
  Upload upload{{}, *std::move(charge)};
  KORVANE_TRY(
      peer.send_before(id, std::array{head, data}, upload.while_moving(Deadline(60s), peer)));
  if (upload.charge) upload.charge->count_written(data.size());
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
