#include "node/chain_store/branches/refusal.hpp"

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::chain_store::branches {

namespace {

constexpr std::string_view MAGIC = "PMR1";
constexpr std::string_view UNREAD = "persistent reorganization refusal read failed";

}  // namespace

bool Refusal::valid(const ledger::HeaderRules& rules) const {
  return rules_digest == branches::rules_digest(rules) && head != Id() && candidate != Id() &&
         fork != Id() && head != candidate && head != fork && candidate != fork &&
         depth >= LEAST_DEPTH && head_height >= fork_height && head_height - fork_height == depth;
}

Bytes Refusal::encode() const {
  ByteWriter record(BYTES);
  record.text(MAGIC).bytes(rules_digest).bytes(head).bytes(candidate).bytes(fork);
  record.u64(head_height).u64(fork_height).u64(depth);
  return std::move(record).take();
}

Result<Refusal> Refusal::decode(ByteView bytes, const ledger::HeaderRules& rules) {
  constexpr std::string_view SCHEMA = "persistent reorganization refusal schema rejected";
  if (bytes.size() != BYTES || text_of(bytes.first(MAGIC.size())) != MAGIC) {
    return fail(std::string(SCHEMA));
  }
  ByteReader reader(bytes.subspan(MAGIC.size()), SCHEMA);
  Refusal refusal;
  refusal.rules_digest = KORVANE_TRY(reader.fixed<32>());
  refusal.head = KORVANE_TRY(reader.fixed<32>());
  refusal.candidate = KORVANE_TRY(reader.fixed<32>());
  refusal.fork = KORVANE_TRY(reader.fixed<32>());
  refusal.head_height = KORVANE_TRY(reader.u64());
  refusal.fork_height = KORVANE_TRY(reader.u64());
  refusal.depth = KORVANE_TRY(reader.u64());
  if (!refusal.valid(rules)) return fail("persistent reorganization refusal context rejected");
  return refusal;
}

Result<bool> BranchStore::has_deep_refusal(const Position& head) const {
  const auto read =
      KORVANE_TRY(or_text(database_.read(), "persistent reorganization refusal read unavailable"));
  const auto record = KORVANE_TRY(or_text(read.get(META, DEEP_REFUSAL), std::string(UNREAD)));
  if (!record) return false;
  const Refusal refusal = KORVANE_TRY(Refusal::decode(*record, rules_));
  if (refusal.head_height != head.height || refusal.head != head.block_id) {
    return fail("persistent reorganization refusal canonical head differs");
  }
  const CandidatePath path = KORVANE_TRY(candidate_path(refusal.head, refusal.candidate));
  if (path.fork != Position{refusal.fork_height, refusal.fork} || path.depth() != refusal.depth) {
    return fail("persistent reorganization refusal retained path differs");
  }
  return true;
}

Result<> BranchStore::persist_deep_refusal(const Position& head, const Id& candidate,
                                           const CandidatePath& path) {
  const Refusal refusal{.rules_digest = rules_digest(rules_),
                        .head = head.block_id,
                        .candidate = candidate,
                        .fork = path.fork.block_id,
                        .head_height = head.height,
                        .fork_height = path.fork.height,
                        .depth = path.depth()};
  if (!refusal.valid(rules_)) return fail("persistent reorganization refusal input rejected");
  auto write = KORVANE_TRY(
      or_text(database_.write(), "persistent reorganization refusal transaction unavailable"));
  const auto stored = KORVANE_TRY(or_text(write.get(META, DEEP_REFUSAL), std::string(UNREAD)));
  if (stored) {
    const Refusal first = KORVANE_TRY(Refusal::decode(*stored, rules_));
    if (first == refusal) return {};
    return fail("persistent reorganization refusal already selects another context");
  }
  KORVANE_TRY(or_text(write.put(META, DEEP_REFUSAL, refusal.encode()),
                      "persistent reorganization refusal write failed"));
  return or_text(write.commit(), "persistent reorganization refusal commit failed");
}

}  // namespace korvane::chain_store::branches
