#include "node/chain_store/retention/cursor.hpp"

#include <charconv>

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/json/fields.hpp"
#include "foundation/values/json/json.hpp"
#include "node/chain_store/store/tables.hpp"

namespace korvane::chain_store::retention {
namespace {

constexpr std::string_view PAYLOAD = "payload";
constexpr std::string_view SEAL = "seal";

const crypto::HashContext CURSOR("pelmira zer2 local proof retention cursor v1");

JsonValue encode_policy(const Policy& policy) {
  if (std::holds_alternative<Service>(policy)) return "Service";
  return JsonObject{{"Miner", JsonObject{{"blocks", std::get<Miner>(policy).blocks}}}};
}

Result<Policy> decode_policy(const JsonValue& value) {
  if (value.text() == "Service") return Service();
  auto fields = KORVANE_TRY(JsonFields::of_object(value));
  const JsonValue* const miner = KORVANE_TRY(fields.value("Miner"));
  auto inner = KORVANE_TRY(JsonFields::of_object(*miner));
  const std::uint64_t blocks = KORVANE_TRY(inner.u64("blocks"));
  return Miner{blocks};
}

Result<Checkpoint> decode_checkpoint(const JsonValue& value) {
  auto fields = KORVANE_TRY(JsonFields::of_object(value));
  Checkpoint checkpoint;
  checkpoint.height = KORVANE_TRY(fields.u64("height"));
  checkpoint.block = KORVANE_TRY(fields.byte_array<32>("block"));
  checkpoint.published = KORVANE_TRY(fields.u64("published"));
  return checkpoint;
}

Result<std::map<std::uint64_t, Finality>> decode_finality(const JsonValue& value) {
  std::map<std::uint64_t, Finality> finality;
  if (!value.object()) return fail("no object");
  for (const JsonMember& member : *value.object()) {
    std::uint64_t height = 0;
    const char* const end = member.key.data() + member.key.size();
    if (std::from_chars(member.key.data(), end, height).ptr != end) return fail("no height");
    auto fields = KORVANE_TRY(JsonFields::of_object(member.value));
    Finality seen;
    seen.block = KORVANE_TRY(fields.byte_array<32>("block"));
    seen.credited_at = KORVANE_TRY(fields.u64("credited_at"));
    finality.emplace(height, seen);
  }
  return finality;
}

// The hash over the digests of the receipts from 1 to `floor`.
Result<Id> receipt_prefix(const database::ReadTransaction& read, const Id& genesis,
                          std::uint64_t floor) {
  constexpr std::string_view UNREAD = "proof retention receipt index unavailable";
  Record record{.genesis = genesis, .prefix = CURSOR.hash(genesis)};
  auto rows = KORVANE_TRY(or_text(read.range(PERMANENT_RECEIPT_IDS), std::string(UNREAD)));
  while (record.floor < floor) {
    const auto row = KORVANE_TRY(or_text(rows.next(), std::string(UNREAD)));
    if (!row || row->key != record.floor + 1) {
      return fail("proof retention permanent receipt index gap");
    }
    if (row->value.size() != Id::size()) return fail("proof retention receipt digest width");
    record.raise_floor(fixed_bytes<32>(row->value.first<32>()));
  }
  return record.prefix;
}

}  // namespace

Id cursor_digest(ByteView payload) { return CURSOR.hash(payload); }

Result<Record> Record::begin(const database::ReadTransaction& read, const Id& genesis,
                             const Policy& policy, std::uint64_t floor) {
  const Id prefix = KORVANE_TRY(receipt_prefix(read, genesis, floor));
  return Record{.genesis = genesis,
                .policy = policy,
                .floor = floor,
                .prefix = prefix,
                .observed_through = floor};
}

Result<Bytes> Record::encode() const {
  if (finality.size() > MOST_FINALITY) {
    return fail("proof retention finality observation limit");
  }
  JsonValue last;
  if (checkpoint) {
    last = JsonObject{{"height", checkpoint->height},
                      {"block", json_byte_array(checkpoint->block)},
                      {"published", checkpoint->published}};
  }
  JsonObject seen;
  seen.reserve(finality.size());
  for (const auto& [height, entry] : finality) {
    seen.push_back({std::to_string(height), JsonObject{{"block", json_byte_array(entry.block)},
                                                       {"credited_at", entry.credited_at}}});
  }
  const std::string text = to_json(JsonObject{{"version", 1},
                                              {"genesis", json_byte_array(genesis)},
                                              {"policy", encode_policy(policy)},
                                              {"credited_seconds", credited_seconds},
                                              {"checkpoint", std::move(last)},
                                              {"floor", floor},
                                              {"prefix", json_byte_array(prefix)},
                                              {"observed_through", observed_through},
                                              {"finality", std::move(seen)}});
  if (text.size() > MOST_BYTES) return fail("proof retention cursor byte limit");
  const ByteView bytes = bytes_of(text);
  return Bytes(bytes.begin(), bytes.end());
}

Result<Record> Record::decode(ByteView payload) {
  const JsonValue value = KORVANE_TRY(parse_json(payload, MOST_BYTES));
  auto fields = KORVANE_TRY(JsonFields::of_object(value));
  const std::uint64_t version = KORVANE_TRY(fields.u64("version", 1));
  if (version != 1) return fail("another version");
  Record record;
  record.genesis = KORVANE_TRY(fields.byte_array<32>("genesis"));
  const JsonValue* const policy = KORVANE_TRY(fields.value("policy"));
  record.policy = KORVANE_TRY(decode_policy(*policy));
  record.credited_seconds = KORVANE_TRY(fields.u64("credited_seconds"));
  if (const JsonValue* const checkpoint = fields.optional("checkpoint")) {
    record.checkpoint = KORVANE_TRY(decode_checkpoint(*checkpoint));
  }
  record.floor = KORVANE_TRY(fields.u64("floor"));
  record.prefix = KORVANE_TRY(fields.byte_array<32>("prefix"));
  record.observed_through = KORVANE_TRY(fields.u64("observed_through"));
  const JsonValue* const finality = KORVANE_TRY(fields.value("finality"));
  record.finality = KORVANE_TRY(decode_finality(*finality));
  return record;
}

void Record::raise_floor(const Id& receipt) {
  std::uint8_t number[8];
  store_le(number, ++floor);
  prefix = CURSOR.hash({prefix, number, receipt});
  finality.erase(floor);
}

Result<std::optional<ByteView>> stored_payload(const database::ReadTransaction& read) {
  constexpr std::string_view UNREAD = "proof retention cursor table unavailable";
  const std::uint64_t rows = KORVANE_TRY(row_count(read, PROOF_RETENTION, UNREAD, UNREAD));
  if (rows == 0) return std::nullopt;
  if (rows != 2) return fail("proof retention cursor incomplete");
  const auto payload = KORVANE_TRY(
      or_text(read.get(PROOF_RETENTION, PAYLOAD), "proof retention cursor unavailable"));
  if (!payload) return fail("proof retention cursor missing");
  if (payload->size() > Record::MOST_BYTES) return fail("proof retention cursor byte limit");
  return payload;
}

Result<std::optional<Record>> read_record(const database::ReadTransaction& read, const Id& genesis,
                                          const identity::Descriptor& owner) {
  const auto payload = KORVANE_TRY(stored_payload(read));
  if (!payload) return std::nullopt;
  const auto seal =
      KORVANE_TRY(or_text(read.get(PROOF_RETENTION, SEAL), "proof retention seal unavailable"));
  if (!seal) return fail("proof retention seal missing");
  if (!owner.verify_local_storage(cursor_digest(*payload), *seal)) {
    return fail("proof retention cursor authentication failed");
  }
  Record record =
      KORVANE_TRY(or_text(Record::decode(*payload), "proof retention cursor decoding failed"));
  const Bytes canonical = KORVANE_TRY(record.encode());
  if (record.genesis != genesis || !equal(canonical, *payload)) {
    return fail("proof retention cursor context rejected");
  }
  const Miner* const miner = std::get_if<Miner>(&record.policy);
  if (miner && miner->blocks < Miner::LEAST_BLOCKS) {
    return fail("proof retention miner window rejected");
  }
  return record;
}

Result<> write_record(database::WriteTransaction& write, ByteView payload,
                      const identity::NativeIdentity& identity) {
  const auto seal = KORVANE_TRY(or_text(identity.seal_local_storage(cursor_digest(payload)),
                                        "proof retention cursor sealing failed"));
  KORVANE_TRY(
      or_text(write.put(PROOF_RETENTION, PAYLOAD, payload), "proof retention cursor write failed"));
  return or_text(write.put(PROOF_RETENTION, SEAL, seal), "proof retention seal write failed");
}

Result<std::uint64_t> read_floor(const database::ReadTransaction& read, const Id& genesis,
                                 const identity::Descriptor& owner) {
  const auto record = KORVANE_TRY(read_record(read, genesis, owner));
  if (!record || record->floor == 0) return 0;
  const Id prefix = KORVANE_TRY(receipt_prefix(read, genesis, record->floor));
  if (prefix != record->prefix) {
    return fail("proof retention permanent prefix differs from local seal");
  }
  return record->floor;
}

Result<> copy_prefix_cursor(const database::ReadTransaction& source,
                            database::WriteTransaction& target, const Id& genesis,
                            const identity::NativeIdentity& identity,
                            const identity::Descriptor& owner, std::uint64_t tip) {
  auto record = KORVANE_TRY(read_record(source, genesis, owner));
  if (!record) return {};
  if (tip < record->floor) return fail("shadow prefix would omit previously pruned history");
  record->finality.erase(record->finality.upper_bound(tip), record->finality.end());
  record->observed_through = std::min(record->observed_through, tip);
  if (record->checkpoint && record->checkpoint->height > tip) record->checkpoint.reset();
  const Bytes payload = KORVANE_TRY(record->encode());
  return write_record(target, payload, identity);
}

}  // namespace korvane::chain_store::retention
