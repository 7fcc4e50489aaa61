#include "node/peers/messages/bootstrap_messages.hpp"

#include <algorithm>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/numbers/arithmetic.hpp"
#include "node/peers/messages/control_messages.hpp"

namespace korvane::peers::bootstrap {

namespace {

constexpr std::size_t OBJECT_BYTES = 41;

bool length_valid(std::uint32_t length) { return length >= 1 && length <= MOST_DATA; }
bool object_valid(const std::optional<Object>& object) { return !object || object->number != 0; }

bool begins(ByteView bytes, Tag tag, std::size_t size) {
  return bytes.size() == size && bytes[0] == static_cast<std::uint8_t>(tag) && bytes[1] == 1;
}

Id id_at(ByteView bytes, std::size_t offset) {
  return fixed_bytes<32>(bytes.subspan(offset).first<32>());
}

void write_object(ByteWriter& writer, const std::optional<Object>& object) {
  const Object written = object.value_or(Object{});
  writer.u8(object ? 2 : 1).u64(written.number).bytes(written.digest);
}

// The outer optional is empty if the bytes are no object reference, the inner one if they refer to
// no object.
std::optional<std::optional<Object>> read_object(ByteView bytes) {
  const Object object{load_le<std::uint64_t>(bytes.data() + 1), id_at(bytes, 9)};
  if (bytes[0] == 1 && object == Object{}) return std::optional<Object>();
  if (bytes[0] == 2 && object.number != 0) return std::optional(object);
  return std::nullopt;
}

}  // namespace

Bytes ManifestRequest::encode() const {
  ByteWriter writer(34);
  writer.u8(static_cast<std::uint8_t>(Tag::manifest_request)).u8(1);
  if (manifest) writer.bytes(*manifest);
  return std::move(writer).take();
}

bool ChunkRequest::valid() const { return length_valid(maximum) && object_valid(object); }

Bytes ChunkRequest::encode() const {
  ByteWriter writer(BYTES);
  writer.u8(static_cast<std::uint8_t>(Tag::chunk_request)).u8(1).bytes(offer_id);
  write_object(writer, object);
  writer.u64(offset).u32(maximum);
  return std::move(writer).take();
}

std::optional<ChunkRequest> ChunkRequest::decode(ByteView bytes) {
  if (!begins(bytes, Tag::chunk_request, BYTES)) return std::nullopt;
  const auto object = read_object(bytes.subspan(34, OBJECT_BYTES));
  if (!object) return std::nullopt;
  const ChunkRequest request{id_at(bytes, 2), *object, load_le<std::uint64_t>(bytes.data() + 75),
                             load_le<std::uint32_t>(bytes.data() + 83)};
  if (!request.valid()) return std::nullopt;
  return request;
}

std::optional<std::uint32_t> ChunkRequest::data_length(std::uint64_t total) const {
  if (offset >= total) return std::nullopt;
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(maximum, total - offset));
}

bool RangeRequest::valid() const {
  const auto end = checked_add(offset, length);
  return length_valid(length) && object_valid(object) && end && *end <= total;
}

Bytes RangeRequest::encode() const {
  ByteWriter writer(BYTES);
  writer.u8(static_cast<std::uint8_t>(Tag::range_request)).u8(1).bytes(offer_id);
  write_object(writer, object);
  writer.u64(total).bytes(chunk_digest).u64(offset).u32(length);
  return std::move(writer).take();
}

std::optional<RangeRequest> RangeRequest::decode(ByteView bytes) {
  if (!begins(bytes, Tag::range_request, BYTES)) return std::nullopt;
  const auto object = read_object(bytes.subspan(34, OBJECT_BYTES));
  if (!object) return std::nullopt;
  const RangeRequest request{id_at(bytes, 2),
                             *object,
                             load_le<std::uint64_t>(bytes.data() + 75),
                             id_at(bytes, 83),
                             load_le<std::uint64_t>(bytes.data() + 115),
                             load_le<std::uint32_t>(bytes.data() + 123)};
  if (!request.valid()) return std::nullopt;
  return request;
}

std::optional<Request> request(ByteView bytes) {
  if (begins(bytes, Tag::manifest_request, 2)) return ManifestRequest{};
  if (begins(bytes, Tag::manifest_request, 34)) return ManifestRequest{id_at(bytes, 2)};
  if (const auto chunk = ChunkRequest::decode(bytes)) return *chunk;
  if (const auto range = RangeRequest::decode(bytes)) return *range;
  return std::nullopt;
}

Bytes encode_chunk_head(const ChunkRequest& request, const Chunk& chunk) {
  ByteWriter writer(REPLY_HEAD);
  writer.u8(static_cast<std::uint8_t>(Tag::chunk)).bytes(ByteView(request.encode()).subspan(1));
  writer.u64(chunk.total).bytes(chunk.chunk_digest);
  return std::move(writer).take();
}

Bytes encode_range_head(const RangeRequest& request) {
  Bytes head = request.encode();
  head[0] = static_cast<std::uint8_t>(Tag::range);
  return head;
}

std::optional<Chunk> decode_chunk(ByteView reply, const ChunkRequest& request) {
  if (reply.size() <= REPLY_HEAD) return std::nullopt;
  const Chunk chunk{id_at(reply, 95), load_le<std::uint64_t>(reply.data() + 87),
                    reply.subspan(REPLY_HEAD)};
  if (!equal(reply.first(REPLY_HEAD), encode_chunk_head(request, chunk)) ||
      request.data_length(chunk.total) != chunk.data.size()) {
    return std::nullopt;
  }
  return chunk;
}

std::optional<Chunk> decode_range(ByteView reply, const RangeRequest& request) {
  if (reply.size() != REPLY_HEAD + request.length ||
      !equal(reply.first(REPLY_HEAD), encode_range_head(request))) {
    return std::nullopt;
  }
  return Chunk{request.chunk_digest, request.total, reply.subspan(REPLY_HEAD)};
}

}  // namespace korvane::peers::bootstrap
