#include "node/chain_store/branches/snapshots.hpp"

namespace korvane::chain_store::branches {

using ledger::Header;

namespace {

Result<ByteView> stored_body(const database::ReadTransaction& snapshot, const Id& block_id) {
  const auto body =
      KORVANE_TRY(or_text(snapshot.get(BODIES, block_id), "shadow branch body unavailable"));
  if (!body) return fail("shadow branch body missing");
  return *body;
}

}  // namespace

Result<std::uint64_t> ShadowBranch::size(const Id& block_id) const {
  const ByteView body = KORVANE_TRY(stored_body(snapshot_, block_id));
  return body.size();
}

Result<StoredBlock> ShadowBranch::block(const Id& block_id,
                                        const ledger::BodyPolicy& policy) const {
  const auto entry =
      KORVANE_TRY(find_entry(snapshot_, chain_id_, block_id, "shadow branch header unavailable"));
  if (!entry) return fail("shadow branch header missing");
  if (entry->status == Status::invalid || entry->header.id() != block_id) {
    return fail("shadow branch header changed");
  }
  const ByteView stored = KORVANE_TRY(stored_body(snapshot_, block_id));
  ledger::Body body = KORVANE_TRY(decode_body(entry->header, stored, policy));
  return StoredBlock{entry->header, std::move(body)};
}

Result<std::optional<Header>> CheckpointHeaders::header(std::uint64_t height,
                                                        const Id& block_id) const {
  const auto entry = KORVANE_TRY(
      find_entry(snapshot_, chain_id_, block_id, "captured retained header lookup failed"));
  if (!entry) return std::nullopt;
  if (entry->header.height != height) return fail("captured retained header height differs");
  if (entry->status == Status::invalid) return std::nullopt;
  return entry->header;
}

HistoryResult<ByteView> HistoryRead::body(const Header& header) const {
  const Id block_id = KORVANE_TRY(or_error(header.id(), HistoryError::capture_failed));
  const auto body =
      KORVANE_TRY(or_error(snapshot_.get(BODIES, block_id), HistoryError::capture_failed));
  if (!body) return std::unexpected(HistoryError::body_unavailable);
  return *body;
}

HistoryResult<std::uint64_t> HistoryRead::size(const Header& header,
                                               std::uint64_t most_body_bytes) const {
  const ByteView body = KORVANE_TRY(this->body(header));
  if (body.size() > most_body_bytes) return std::unexpected(HistoryError::capacity_exceeded);
  return Header::BYTES + body.size();
}

HistoryResult<FrameView> HistoryRead::frame(const Header& header) const {
  const ByteView body = KORVANE_TRY(this->body(header));
  const auto encoded = KORVANE_TRY(or_error(header.encode(), HistoryError::capture_failed));
  return FrameView{encoded, body};
}

HistoryResult<std::optional<Header>> HistoryRead::header(const Id& block_id) const {
  const auto entry = KORVANE_TRY(
      or_error(find_entry(snapshot_, chain_id_, block_id), HistoryError::capture_failed));
  if (!entry) return std::nullopt;
  return entry->header;
}

}  // namespace korvane::chain_store::branches
