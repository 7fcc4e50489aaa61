#include "chain/ledger/receipts/wallet_generation.hpp"

#include "chain/ledger/receipts/receipt_block.hpp"
#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::ledger::wallet_generation {
namespace {

constexpr std::size_t MAGIC_BYTES = 8;
constexpr std::size_t BINDING_END = MAGIC_BYTES + HistoryContext::BINDING_BYTES;
constexpr std::string_view CHUNK_MAGIC = "PME2WHC1", MANIFEST_MAGIC = "PME2WGM1";

constexpr std::size_t chunk_length(std::size_t records) {
  return Chunk::HEAD_BYTES + records * Record::BYTES;
}

bool has_magic_and_binding(ByteView file, std::string_view magic, const HistoryContext& context) {
  return text_of(file.first(MAGIC_BYTES)) == magic &&
         equal(file.subspan(MAGIC_BYTES, HistoryContext::BINDING_BYTES), context.binding());
}

Result<Header> decode_header(const HistoryContext& context, ByteView header) {
  return or_text(Header::decode(header, context.rules.network_id), "wallet chunk header rejected");
}

bool receipt_length_allowed(std::size_t length) {
  return length >= ReceiptBlock::LEAST_BYTES && length <= ReceiptBlock::MOST_BYTES;
}

}  // namespace

Result<Record> Record::from_receipt(const HistoryContext& context, ByteView header,
                                    ByteView receipt) {
  const Header decoded = KORVANE_TRY(decode_header(context, header));
  if (!receipt_length_allowed(receipt.size()) ||
      !has_magic_and_binding(receipt, ReceiptBlock::MAGIC, context) ||
      !equal(receipt.subspan(BINDING_END, Header::BYTES), header)) {
    return fail("wallet chunk receipt binding rejected");
  }
  Record record;
  record.block_id = KORVANE_TRY(or_text(decoded.id(), "wallet chunk header identity rejected"));
  record.header = fixed_bytes<Header::BYTES>(header.first<Header::BYTES>());
  record.receipt_length = narrow<std::uint32_t>(receipt.size());
  record.receipt_digest = crypto::sha256(receipt);
  return record;
}

Result<Header> Record::decoded(const HistoryContext& context) const {
  const Header decoded = KORVANE_TRY(decode_header(context, header));
  if (decoded.id() != block_id || !receipt_length_allowed(receipt_length)) {
    return fail("wallet chunk record identity or receipt bound rejected");
  }
  return decoded;
}

Result<> Record::check_receipt(const HistoryContext& context, ByteView receipt) const {
  const Record found = KORVANE_TRY(from_receipt(context, header, receipt));
  if (found != *this) return fail("wallet receipt differs from complete generation");
  return {};
}

Result<> Chunk::check(const HistoryContext& context) const {
  if (first_height > GREATEST_HEIGHT || first_height % CHUNK_RECORDS != 1 || records.empty() ||
      records.size() > CHUNK_RECORDS || first_height + records.size() - 1 > GREATEST_HEIGHT) {
    return fail("wallet chunk range rejected");
  }
  std::uint64_t height = first_height;
  std::optional<Id> parent;
  if (height == 1) parent = context.genesis_id;
  for (const Record& record : records) {
    const Header header = KORVANE_TRY(record.decoded(context));
    if (header.height != height || (parent && header.parent_id != *parent)) {
      return fail("wallet chunk continuity rejected");
    }
    ++height;
    parent = record.block_id;
  }
  return {};
}

Result<Bytes> Chunk::encode(const HistoryContext& context) const {
  KORVANE_TRY(check(context));
  ByteWriter writer(chunk_length(records.size()));
  writer.text(CHUNK_MAGIC).bytes(context.binding()).u64(first_height);
  writer.u16(narrow<std::uint16_t>(records.size()));
  for (const Record& record : records) {
    writer.bytes(record.header).bytes(record.block_id);
    writer.u32(record.receipt_length).bytes(record.receipt_digest);
  }
  return std::move(writer).take();
}

Result<Chunk> Chunk::decode(const HistoryContext& context, ByteView bytes) {
  if (bytes.size() < HEAD_BYTES || bytes.size() > MOST_BYTES ||
      !has_magic_and_binding(bytes, CHUNK_MAGIC, context)) {
    return fail("wallet chunk encoding or context rejected");
  }
  ByteReader reader(bytes.subspan(BINDING_END), "");
  Chunk chunk;
  chunk.first_height = KORVANE_TRY(reader.u64());
  const std::uint16_t count = KORVANE_TRY(reader.u16());
  if (count == 0 || bytes.size() != chunk_length(count)) {
    return fail("wallet chunk length rejected");
  }
  chunk.records.resize(count);
  for (Record& record : chunk.records) {
    record.header = KORVANE_TRY(reader.fixed<Header::BYTES>());
    record.block_id = KORVANE_TRY(reader.fixed<32>());
    record.receipt_length = KORVANE_TRY(reader.u32());
    record.receipt_digest = KORVANE_TRY(reader.fixed<32>());
  }
  KORVANE_TRY(chunk.check(context));
  return chunk;
}

Descriptor Descriptor::of(const Chunk& chunk, ByteView encoded) {
  return {.first_height = chunk.first_height,
          .count = narrow<std::uint16_t>(chunk.records.size()),
          .length = narrow<std::uint32_t>(encoded.size()),
          .digest = crypto::sha256(encoded)};
}

Result<Chunk> Descriptor::decode_chunk(const HistoryContext& context, ByteView bytes) const {
  if (bytes.size() != length || crypto::sha256(bytes) != digest) {
    return fail("wallet chunk digest or length rejected");
  }
  Chunk chunk = KORVANE_TRY(Chunk::decode(context, bytes));
  if (chunk.first_height != first_height || chunk.records.size() != count) {
    return fail("wallet chunk differs from generation descriptor");
  }
  return chunk;
}

Result<> Manifest::check(const HistoryContext& context) const {
  if (height > GREATEST_HEIGHT || chunks.size() != divide_rounding_up(height, CHUNK_RECORDS) ||
      (height == 0 && tip != context.genesis_id)) {
    return fail("wallet generation head or coverage rejected");
  }
  std::uint64_t next = 1;
  for (const Descriptor& chunk : chunks) {
    const bool last = &chunk == &chunks.back();
    if (chunk.first_height != next || chunk.count == 0 || chunk.count > CHUNK_RECORDS ||
        (!last && chunk.count != CHUNK_RECORDS) || chunk.length != chunk_length(chunk.count)) {
      return fail("wallet generation descriptor coverage rejected");
    }
    next += chunk.count;
  }
  if (next != height + 1) return fail("wallet generation incomplete receipt coverage");
  return {};
}

Result<Bytes> Manifest::encode(const HistoryContext& context) const {
  KORVANE_TRY(check(context));
  ByteWriter writer(HEAD_BYTES + chunks.size() * Descriptor::BYTES);
  writer.text(MANIFEST_MAGIC).bytes(context.binding()).u64(height).bytes(tip);
  writer.u16(narrow<std::uint16_t>(chunks.size()));
  for (const Descriptor& chunk : chunks) {
    writer.u64(chunk.first_height).u16(chunk.count).u32(chunk.length).bytes(chunk.digest);
  }
  return std::move(writer).take();
}

Result<Manifest> Manifest::decode(const HistoryContext& context, ByteView bytes) {
  if (bytes.size() < HEAD_BYTES || bytes.size() > MOST_BYTES ||
      !has_magic_and_binding(bytes, MANIFEST_MAGIC, context)) {
    return fail("wallet generation encoding or context rejected");
  }
  ByteReader reader(bytes.subspan(BINDING_END), "");
  Manifest manifest;
  manifest.height = KORVANE_TRY(reader.u64());
  manifest.tip = KORVANE_TRY(reader.fixed<32>());
  const std::uint16_t count = KORVANE_TRY(reader.u16());
  if (reader.remaining() != count * Descriptor::BYTES) {
    return fail("wallet generation length rejected");
  }
  manifest.chunks.resize(count);
  for (Descriptor& chunk : manifest.chunks) {
    chunk.first_height = KORVANE_TRY(reader.u64());
    chunk.count = KORVANE_TRY(reader.u16());
    chunk.length = KORVANE_TRY(reader.u32());
    chunk.digest = KORVANE_TRY(reader.fixed<32>());
  }
  KORVANE_TRY(manifest.check(context));
  return manifest;
}

}  // namespace korvane::ledger::wallet_generation
