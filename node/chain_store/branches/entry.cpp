#include "node/chain_store/branches/entry.hpp"

#include "foundation/values/bytes/writer.hpp"

namespace korvane::chain_store::branches {

using ledger::Header;

Result<FixedBytes<Entry::BYTES>> Entry::encode() const {
  const auto encoded = KORVANE_TRY(or_text(header.encode(), "branch header encoding"));
  FixedBytes<BYTES> record;
  std::ranges::copy(encoded, record.begin());
  std::ranges::copy(work.to_be(), record.begin() + Header::BYTES);
  store_le(record.data() + 254, arrival);
  record.bytes[262] = static_cast<std::uint8_t>(status);
  return record;
}

Result<Entry> Entry::decode(ByteView bytes, const Id& chain_id) {
  if (bytes.size() != BYTES) return fail("branch record length rejected");
  Entry entry;
  entry.arrival = load_le<std::uint64_t>(bytes.data() + 254);
  if (entry.arrival == 0) return fail("branch arrival sequence rejected");
  entry.header = KORVANE_TRY(or_text(Header::decode(bytes.first<Header::BYTES>(), chain_id),
                                     "branch stored header rejected"));
  if (bytes[262] > static_cast<std::uint8_t>(Status::invalid)) {
    return fail("branch status rejected");
  }
  entry.status = Status{bytes[262]};
  entry.work = U512::from_be(fixed_bytes<64>(bytes.subspan<Header::BYTES, 64>()));
  return entry;
}

Bytes rules_bytes(const ledger::HeaderRules& rules) {
  ByteWriter record(170);
  record.text("PM-BRANCH-RULES-1").bytes(rules.chain_id).bytes(rules.genesis_id);
  record.u64(rules.genesis_timestamp).bytes(rules.genesis_target);
  record.u64(rules.spacing).u64(rules.iterations);
  if (rules.short_half_life) record.u64(3600);
  if (rules.randomx) record.text("randomx-v1.2.1-pelmira-v1");
  return std::move(record).take();
}

Id rules_digest(const ledger::HeaderRules& rules) { return crypto::blake3(rules_bytes(rules)); }

Result<std::uint64_t> meta_number(const database::ReadTransaction& read, std::string_view key) {
  const auto value = KORVANE_TRY(or_text(read.get(META, key), "branch metadata read failed"));
  if (!value) return fail("branch metadata missing");
  if (value->size() != 8) return fail("branch metadata length rejected");
  return load_le<std::uint64_t>(value->data());
}

Result<> put_meta_number(database::WriteTransaction& write, std::string_view key,
                         std::uint64_t number, std::string_view when_unwritten) {
  std::uint8_t value[8];
  store_le(value, number);
  return or_text(write.put(META, key, value), std::string(when_unwritten));
}

Result<std::optional<Entry>> find_entry(const database::ReadTransaction& read, const Id& chain_id,
                                        const Id& block_id, std::string_view when_unread) {
  const auto row = KORVANE_TRY(or_text(read.get(HEADERS, block_id), std::string(when_unread)));
  if (!row) return std::nullopt;
  const Entry entry = KORVANE_TRY(Entry::decode(*row, chain_id));
  return entry;
}

Result<ledger::Body> decode_body(const Header& header, ByteView row,
                                 const ledger::BodyPolicy& policy) {
  ledger::Body body = KORVANE_TRY(
      ledger::Body::decode(Bytes(row.begin(), row.end()), header.chain_id, header.height, policy));
  if (body.commitment() != header.body_commitment) {
    return fail("retained body differs from its header");
  }
  return body;
}

}  // namespace korvane::chain_store::branches
