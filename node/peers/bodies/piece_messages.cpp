#include "node/peers/bodies/piece_messages.hpp"

#include <algorithm>
#include <limits>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::peers::propagation {

namespace {

constexpr std::uint16_t QUERY_TAG = 0x0140;
constexpr std::uint16_t PIECE_TAG = 0x0141;
constexpr std::size_t RUN_BYTES = 8;
constexpr std::uint64_t MOST_U32 = std::numeric_limits<std::uint32_t>::max();

struct Run {
  std::uint64_t first = 0;
  std::uint64_t end = 0;
};

Run run_at(ByteView runs, std::size_t number) {
  const std::uint8_t* const at = runs.data() + number * RUN_BYTES;
  const std::uint64_t first = load_le<std::uint32_t>(at);
  return {first, first + load_le<std::uint32_t>(at + 4)};
}

}  // namespace

std::expected<Bytes, WireError> encode_query(std::uint64_t height, std::span<const Request> batch,
                                             std::uint64_t piece_count) {
  if (batch.empty() || height == 0 || piece_count > MOST_U32 || piece_count < batch.size()) {
    return std::unexpected(WireError::out_of_range);
  }
  const Request& first = batch.front();
  std::vector<std::uint64_t> pieces;
  pieces.reserve(batch.size());
  for (const Request& request : batch) {
    if (request.block_id != first.block_id || request.source != first.source ||
        request.batch != first.batch || request.piece >= piece_count) {
      return std::unexpected(WireError::malformed);
    }
    pieces.push_back(request.piece);
  }
  std::ranges::sort(pieces);
  std::vector<Run> runs;
  for (const std::uint64_t piece : pieces) {
    if (!runs.empty() && piece < runs.back().end) return std::unexpected(WireError::malformed);
    if (runs.empty() || piece > runs.back().end) runs.push_back({piece, piece});
    ++runs.back().end;
  }
  if (runs.size() > std::numeric_limits<std::uint16_t>::max()) {
    return std::unexpected(WireError::out_of_range);
  }
  ByteWriter writer(QUERY_HEAD + RUN_BYTES * runs.size());
  writer.u16(QUERY_TAG).u64(height).bytes(first.block_id);
  writer.u16(static_cast<std::uint16_t>(runs.size()));
  for (const Run& run : runs) {
    writer.u32(static_cast<std::uint32_t>(run.first));
    writer.u32(static_cast<std::uint32_t>(run.end - run.first));
  }
  return std::move(writer).take();
}

std::expected<Query, WireError> decode_query(ByteView bytes, std::uint64_t piece_count) {
  if (piece_count > MOST_U32) return std::unexpected(WireError::out_of_range);
  if (bytes.size() < QUERY_HEAD || bytes.size() > LONGEST_QUERY ||
      load_le<std::uint16_t>(bytes.data()) != QUERY_TAG) {
    return std::unexpected(WireError::malformed);
  }
  Query query;
  query.height = load_le<std::uint64_t>(bytes.data() + 2);
  query.block_id = fixed_bytes<32>(bytes.subspan<10, 32>());
  const std::size_t count = load_le<std::uint16_t>(bytes.data() + 42);
  const ByteView runs = bytes.subspan(QUERY_HEAD);
  if (count == 0 || query.height == 0 || runs.size() != count * RUN_BYTES) {
    return std::unexpected(WireError::malformed);
  }
  // Runs that ascend and end within the body cannot name more pieces than it has, so `total` is
  // bounded.
  std::uint64_t total = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const Run run = run_at(runs, i);
    if (run.end == run.first || run.end > piece_count ||
        (i > 0 && run.first <= run_at(runs, i - 1).end)) {
      return std::unexpected(WireError::out_of_range);
    }
    total += run.end - run.first;
  }
  query.pieces.reserve(total);
  for (std::size_t i = 0; i < count; ++i) {
    const Run run = run_at(runs, i);
    for (std::uint64_t piece = run.first; piece < run.end; ++piece) query.pieces.push_back(piece);
  }
  return query;
}

std::expected<Bytes, WireError> encode_piece(const Id& block_id, std::uint64_t index,
                                             ByteView payload) {
  if (payload.empty() || payload.size() > LONGEST_PIECE_MESSAGE - PIECE_HEAD || index > MOST_U32) {
    return std::unexpected(WireError::out_of_range);
  }
  ByteWriter writer(PIECE_HEAD + payload.size());
  writer.u16(PIECE_TAG).bytes(block_id).u32(static_cast<std::uint32_t>(index)).bytes(payload);
  return std::move(writer).take();
}

std::expected<PieceMessage, WireError> decode_piece(ByteView bytes) {
  if (bytes.size() <= PIECE_HEAD || bytes.size() > LONGEST_PIECE_MESSAGE ||
      load_le<std::uint16_t>(bytes.data()) != PIECE_TAG) {
    return std::unexpected(WireError::malformed);
  }
  return PieceMessage{fixed_bytes<32>(bytes.subspan<2, 32>()),
                      load_le<std::uint32_t>(bytes.data() + 34), bytes.subspan(PIECE_HEAD)};
}

}  // namespace korvane::peers::propagation
