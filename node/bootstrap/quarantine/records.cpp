#include "node/bootstrap/quarantine/records.hpp"

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::bootstrap {

using database::ReadTransaction;

Bytes ObjectRecord::encode() const {
  ByteWriter writer(BYTES);
  writer.u64(total).bytes(digest).u64(received).u32(chunks);
  return std::move(writer).take();
}

Result<ObjectRecord> ObjectRecord::decode(ByteView bytes) {
  constexpr std::string_view LENGTH = "bootstrap quarantine progress length rejected";
  ByteReader reader(bytes, LENGTH);
  ObjectRecord record;
  record.total = KORVANE_TRY(reader.u64());
  record.digest = KORVANE_TRY(reader.fixed<32>());
  record.received = KORVANE_TRY(reader.u64());
  record.chunks = KORVANE_TRY(reader.u32());
  KORVANE_TRY(reader.finish(LENGTH));
  return record;
}

ChunkKey chunk_key(std::uint64_t number, std::uint64_t offset) {
  ChunkKey key;
  store_be(key.data(), number);
  store_be(key.data() + 8, offset);
  return key;
}

Result<std::optional<ObjectRecord>> stored_record(const ReadTransaction& read,
                                                  std::uint64_t number) {
  const auto row = KORVANE_TRY(
      or_text(read.get(OBJECTS, number), "bootstrap progress unreadable", QuarantineError::read));
  if (!row) return std::nullopt;
  return ObjectRecord::decode(*row);
}

Result<> check_time(const Deadline& deadline) {
  return or_text(deadline.check(), "bootstrap quarantine read deadline expired");
}

Result<crypto::Hasher> scan(const ReadTransaction& read, std::uint64_t number,
                            const ObjectRecord& record, const ChunkVisitor& visit) {
  constexpr std::string_view DIFFERS = "bootstrap retained chunk order, hash or bound differs";
  const ChunkKey first = chunk_key(number, 0), last = chunk_key(number, ~std::uint64_t{0});
  auto rows =
      KORVANE_TRY(or_text(read.range(CHUNKS, first, last), "bootstrap retained chunks missing"));
  crypto::Hasher hasher;
  std::uint64_t received = 0;
  std::uint32_t chunks = 0;
  for (;; ++chunks) {
    const auto row = KORVANE_TRY(or_text(rows.next(), "bootstrap retained chunk unreadable"));
    if (!row) break;
    const ByteView value = row->value;
    if (!equal(row->key, chunk_key(number, received)) || value.size() <= Id::size() ||
        value.size() > Id::size() + peers::bootstrap::MOST_DATA || chunks >= MOST_CHUNKS ||
        !equal(value.first(Id::size()), crypto::blake3(value.subspan(Id::size())))) {
      return fail(std::string(DIFFERS));
    }
    const ByteView data = value.subspan(Id::size());
    if (data.size() > record.received - received) {
      return fail("bootstrap chunks exceed committed progress");
    }
    received += data.size();
    hasher.update(data);
    KORVANE_TRY(visit(data));
  }
  if (received != record.received || chunks != record.chunks ||
      (record.complete() && hasher.finish() != record.digest)) {
    return fail("bootstrap retained chunks differ from progress or object digest");
  }
  return hasher;
}

Result<> write_chunk(database::WriteTransaction& write, std::uint64_t number, ObjectRecord& record,
                     ByteView data) {
  KORVANE_TRY(or_text(
      write.put_parts(CHUNKS, chunk_key(number, record.received), {crypto::blake3(data), data}),
      "bootstrap chunk write failed", QuarantineError::write));
  record.received += data.size();
  ++record.chunks;
  return or_text(write.put(OBJECTS, number, record.encode()), "bootstrap progress write failed",
                 QuarantineError::write);
}

Result<std::uint64_t> reading_memory(std::uint64_t total) {
  const auto bytes = checked_mul<std::uint64_t>(total, 3);
  const auto sum = bytes ? checked_add<std::uint64_t>(*bytes, 65'536) : std::nullopt;
  if (!sum) return fail("bootstrap object memory overflow");
  return *sum;
}

Result<Bytes> read_whole(const ReadTransaction& read, std::uint64_t number,
                         const ObjectRecord& record) {
  Bytes bytes;
  bytes.reserve(record.total);
  KORVANE_TRY(scan(read, number, record, [&](ByteView data) -> Result<> {
    append(bytes, data);
    return {};
  }));
  return bytes;
}

Result<> write_whole(database::WriteTransaction& write, std::uint64_t number, ByteView bytes) {
  ObjectRecord record{bytes.size(), crypto::blake3(bytes), 0, 0};
  while (!record.complete()) {
    const std::uint64_t length =
        std::min<std::uint64_t>(peers::bootstrap::MOST_DATA, record.total - record.received);
    KORVANE_TRY(write_chunk(write, number, record, bytes.subspan(record.received, length)));
  }
  return {};
}

Result<> erase_object(database::WriteTransaction& write, std::uint64_t number,
                      const ObjectRecord& record) {
  std::uint64_t offset = 0;
  for (std::uint32_t i = 0; i < record.chunks; ++i) {
    const ChunkKey key = chunk_key(number, offset);
    const auto chunk =
        KORVANE_TRY(or_text(write.get(CHUNKS, key), "bootstrap reset chunk unavailable"));
    if (!chunk) return fail("bootstrap reset chunk missing");
    if (chunk->size() <= Id::size() || chunk->size() > Id::size() + peers::bootstrap::MOST_DATA) {
      return fail("bootstrap reset chunk size rejected");
    }
    offset += chunk->size() - Id::size();
    KORVANE_TRY(or_text(write.erase(CHUNKS, key), "bootstrap reset chunk unavailable"));
  }
  if (offset != record.received) return fail("bootstrap reset cursor differs");
  KORVANE_TRY(or_text(write.erase(OBJECTS, number), "bootstrap reset object unavailable"));
  return {};
}

}  // namespace korvane::bootstrap
