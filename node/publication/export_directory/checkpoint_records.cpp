#include "node/publication/export_directory/checkpoint_records.hpp"

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::publication {

using ledger::AuthorizationWitness;
using ledger::Statement;
using ledger::Vote;

namespace {

constexpr std::string_view MAGIC = "PM2P";
constexpr std::uint16_t VERSION = 1;
constexpr std::size_t STATEMENT = 6, LENGTHS = STATEMENT + Statement::BYTES, HEAD = LENGTHS + 16;
static_assert(HEAD == 180);

Result<Bytes> read_exactly(const system::PrivateFile& file, std::uint64_t offset,
                           std::uint64_t size) {
  Bytes bytes(size);
  if (system::read_at(file.descriptor(), offset, bytes) != size) {
    return fail("zer2 public artifact read failed");
  }
  return bytes;
}

}  // namespace

Result<std::uint64_t> witness_bound(std::uint64_t witness_bytes) {
  const auto bound = checked_add<std::uint64_t>(witness_bytes, AuthorizationWitness::LEAST_BYTES);
  if (!bound) return fail("checkpoint witness bound overflow");
  return *bound;
}

Result<std::uint64_t> candidate_bound(const PreparationBounds& bounds) {
  const std::uint64_t witness = KORVANE_TRY(witness_bound(bounds.witness_bytes));
  const auto head = checked_add<std::uint64_t>(witness, HEAD);
  const auto bound = head ? checked_add(*head, bounds.state.snapshot_bytes) : std::nullopt;
  if (!bound) return fail("checkpoint candidate bound overflow");
  return *bound;
}

Result<Bytes> encode_candidate_head(const ledger::CheckpointProposal& proposal,
                                    std::uint64_t snapshot_bytes, const PreparationBounds& bounds) {
  const auto statement =
      KORVANE_TRY(or_text(proposal.statement.encode(), "checkpoint statement malformed"));
  const Bytes witness = KORVANE_TRY(
      or_text(proposal.witness.encode(bounds.witness_bytes), "checkpoint witness exceeds bounds"));
  if (snapshot_bytes > bounds.state.snapshot_bytes) {
    return fail("checkpoint candidate snapshot exceeds bounds");
  }
  KORVANE_TRY(candidate_bound(bounds));
  ByteWriter writer(HEAD + witness.size());
  writer.text(MAGIC).u16(VERSION).bytes(statement);
  writer.u64(witness.size()).u64(snapshot_bytes).bytes(witness);
  return std::move(writer).take();
}

Result<CandidateParts> decode_candidate_parts(std::shared_ptr<const system::PrivateFile> file,
                                              const Id& network_id,
                                              const PreparationBounds& bounds) {
  constexpr std::string_view INVALID = "checkpoint candidate encoding invalid";
  const std::uint64_t longest_witness = KORVANE_TRY(witness_bound(bounds.witness_bytes));
  const std::uint64_t longest = KORVANE_TRY(candidate_bound(bounds));
  const std::uint64_t size = file->facts().size;
  if (size < HEAD || size > longest) return fail(std::string(INVALID));
  const Bytes head = KORVANE_TRY(read_exactly(*file, 0, HEAD));
  if (text_of(ByteView(head).first(MAGIC.size())) != MAGIC ||
      load_le<std::uint16_t>(head.data() + MAGIC.size()) != VERSION) {
    return fail(std::string(INVALID));
  }
  const Statement statement = KORVANE_TRY(
      or_text(Statement::decode(ByteView(head).subspan(STATEMENT, Statement::BYTES), network_id),
              "checkpoint candidate statement malformed"));
  const auto witness_bytes = load_le<std::uint64_t>(head.data() + LENGTHS);
  const auto snapshot_bytes = load_le<std::uint64_t>(head.data() + LENGTHS + 8);
  const auto snapshot = checked_add<std::uint64_t>(witness_bytes, HEAD);
  if (!snapshot) return fail("checkpoint candidate length overflow");
  if (witness_bytes > longest_witness || snapshot_bytes > bounds.state.snapshot_bytes ||
      size != *snapshot + snapshot_bytes) {
    return fail("checkpoint candidate length differs");
  }
  const Bytes encoded = KORVANE_TRY(read_exactly(*file, HEAD, witness_bytes));
  auto witness = KORVANE_TRY(or_text(AuthorizationWitness::decode(encoded, bounds.witness_bytes),
                                     "checkpoint candidate witness malformed"));
  return CandidateParts{{statement, std::move(witness)},
                        {std::move(file), *snapshot, snapshot_bytes}};
}

Result<Bytes> VoteRecord::encode(const Statement& statement, const Vote& vote) {
  const auto encoded = KORVANE_TRY(or_text(statement.encode(), "checkpoint statement malformed"));
  ByteWriter writer(BYTES);
  writer.bytes(encoded).u8(vote.signer_slot).bytes(vote.signature);
  return std::move(writer).take();
}

Result<Vote> VoteRecord::decode(const Statement& statement, std::uint8_t slot, ByteView record) {
  const auto encoded = KORVANE_TRY(or_text(statement.encode(), "checkpoint statement malformed"));
  if (record.size() != BYTES || !equal(record.first(Statement::BYTES), encoded) ||
      record[Statement::BYTES] != slot) {
    return fail("checkpoint journal refuses another statement for this anchor and signer epoch");
  }
  Vote vote{.signer_slot = slot};
  std::ranges::copy(record.subspan(Statement::BYTES + 1), vote.signature.begin());
  return vote;
}

Result<std::string> artifact_name(const JsonValue& cursor, std::string_view key,
                                  std::string_view suffix) {
  const JsonValue* value = cursor.find(key);
  const auto name = value != nullptr ? value->text() : std::nullopt;
  if (!name) return fail("checkpoint artifact filename missing");
  if (!name->ends_with(suffix)) return fail("checkpoint artifact filename suffix differs");
  KORVANE_TRY(decode_hash(name->substr(0, name->size() - suffix.size())));
  return std::string(*name);
}

Result<Id> decode_hash(std::string_view text) {
  const auto digest = from_hex<32>(text);
  if (!digest) return fail("invalid canonical public digest");
  return *digest;
}

}  // namespace korvane::publication
