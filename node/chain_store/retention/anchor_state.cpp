#include "node/chain_store/retention/anchor_state.hpp"

#include "chain/ledger/snapshots/restart_image.hpp"
#include "chain/ledger/state/components/chain_components.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::chain_store::retention {

using ledger::EncodedDigest;

namespace {

// How many blocks below a height its archived state may be.
constexpr std::uint64_t MOST_DISTANCE = 71;
constexpr std::size_t HEAD_BYTES = 16;
constexpr std::string_view DIFFERS = "checkpoint archive differs from actual accepted header";

}  // namespace

Result<AnchorState> AnchorState::decode(ByteView row) {
  if (row.size() < HEAD_BYTES) return fail("checkpoint archive record width rejected");
  return AnchorState{.notes = load_le<std::uint64_t>(row.data()),
                     .nullifiers = load_le<std::uint64_t>(row.data() + 8),
                     .row = row,
                     .image = row.subspan(HEAD_BYTES)};
}

std::uint64_t AnchorState::snapshot_bytes() const {
  return ledger::tree_component_length(notes) + ledger::nullifier_component_length(nullifiers) +
         image.size();
}

Result<std::optional<AnchorRow>> anchor_before(const database::ReadTransaction& read,
                                               std::uint64_t height) {
  const std::uint64_t first = height > MOST_DISTANCE ? height - MOST_DISTANCE : 1;
  auto rows = KORVANE_TRY(or_text(read.range(ANCHOR_STATES, first, height),
                                  "checkpoint migration archive range unavailable"));
  const auto row =
      KORVANE_TRY(or_text(rows.next_back(), "checkpoint migration archive read failed"));
  if (!row) return std::nullopt;
  const AnchorState state = KORVANE_TRY(AnchorState::decode(row->value));
  return AnchorRow{row->key, state};
}

Result<AnchorRow> find_anchor(const database::ReadTransaction& read, std::uint64_t height) {
  const auto anchor = KORVANE_TRY(anchor_before(read, height));
  if (!anchor) return fail("checkpoint archive missing within bounded migration window");
  return *anchor;
}

Result<ledger::SnapshotState> restore_anchor(const database::ReadTransaction& read,
                                             const AnchorState& anchor,
                                             const ledger::Header& header,
                                             const ledger::Genesis& genesis, WorkerPool& pool,
                                             const ledger::StateLimits& limits) {
  if (anchor.notes > limits.leaves || anchor.nullifiers > limits.nullifiers) {
    return fail("local restart permanent rows exceed bound");
  }
  ledger::CommitmentSet notes;
  bool note_twice = false;
  KORVANE_TRY(
      read_rows(read, COMMITTED_LEAVES, anchor.notes, [&](std::span<const EncodedDigest> rows) {
        note_twice = note_twice || !notes.append(rows);
      }));
  std::vector<ledger::Nullifier> spends;
  KORVANE_TRY(read_rows(read, COMMITTED_SPENDS, anchor.nullifiers,
                        [&](std::span<const EncodedDigest> rows) {
                          spends.insert(spends.end(), rows.begin(), rows.end());
                        }));
  ledger::sort_digests(spends, pool);
  if (note_twice || !ledger::is_strictly_ascending(spends, pool)) return fail(std::string(DIFFERS));
  auto nullifiers = KORVANE_TRY(ledger::NullifierSet::rebuild(spends, pool));
  auto restored = KORVANE_TRY(ledger::restore(genesis, anchor.image, std::move(notes),
                                              std::move(nullifiers), header.parent_id, limits));
  if (restored.commitment != header.execution_commitment ||
      restored.state.chain.tip_id() != header.id()) {
    return fail(std::string(DIFFERS));
  }
  return std::move(restored.state);
}

Result<Bytes> encode_anchor(const ledger::Engine& engine, const ledger::Header& header) {
  const ledger::Genesis& genesis = engine.genesis();
  const ledger::SnapshotState& state = engine.state();
  const Id commitment = KORVANE_TRY(state.execution_commitment(
      {genesis.genesis_id(), genesis.rules_digest(), header.parent_id}, engine.limits()));
  if (commitment != header.execution_commitment) return fail(std::string(DIFFERS));
  const Bytes image = KORVANE_TRY(
      ledger::restart_image(state.chain.head(), state.ledgers(), commitment, engine.limits()));
  ByteWriter writer(HEAD_BYTES + image.size());
  writer.u64(state.chain.notes().size()).u64(state.chain.head().nullifiers.count()).bytes(image);
  return std::move(writer).take();
}

}  // namespace korvane::chain_store::retention
