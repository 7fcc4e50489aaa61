#include "node/chain_store/store/history_read.hpp"

#include "node/chain_store/store/records.hpp"
#include "node/chain_store/store/tables.hpp"

namespace korvane::chain_store {

using ledger::Header;

namespace {

std::unexpected<HistoryError> refuse(HistoryError error) { return std::unexpected(error); }

}  // namespace

std::string_view text(HistoryError error) {
  switch (error) {
    case HistoryError::context_mismatch:
      return "CONTEXT_MISMATCH";
    case HistoryError::branch_not_retained:
      return "BRANCH_NOT_RETAINED";
    case HistoryError::body_unavailable:
      return "BODY_UNAVAILABLE";
    case HistoryError::anchor_not_ancestor:
      return "ANCHOR_NOT_ANCESTOR";
    case HistoryError::capacity_exceeded:
      return "CAPACITY_EXCEEDED";
    case HistoryError::capture_expired:
      return "CAPTURE_EXPIRED";
    case HistoryError::capture_failed:
      return "CAPTURE_FAILED";
  }
  return {};
}

HistoryResult<std::optional<Header>> HistoryRead::header(std::uint64_t height) const {
  if (height == 0 || height > height_) return std::nullopt;
  const auto row =
      KORVANE_TRY(or_error(snapshot_.get(INDEX, height), HistoryError::capture_failed));
  if (!row) return std::nullopt;
  const CompactRow compact =
      KORVANE_TRY(or_error(decode_compact(*row, chain_id_), HistoryError::capture_failed));
  if (compact.header.height != height || compact.body_length > ledger::LONGEST_BODY) {
    return refuse(HistoryError::capture_failed);
  }
  return compact.header;
}

HistoryResult<std::uint64_t> HistoryRead::size(const Header& header) const {
  const auto row =
      KORVANE_TRY(or_error(snapshot_.get(INDEX, header.height), HistoryError::capture_failed));
  if (!row) return refuse(HistoryError::body_unavailable);
  const CompactRow compact =
      KORVANE_TRY(or_error(decode_compact(*row, chain_id_), HistoryError::capture_failed));
  if (compact.header != header) return refuse(HistoryError::body_unavailable);
  const auto size = checked_add(compact.body_length, std::uint64_t{Header::BYTES});
  if (!size) return refuse(HistoryError::capacity_exceeded);
  return *size;
}

HistoryResult<FrameView> HistoryRead::frame(const Header& header) const {
  const std::uint64_t size = KORVANE_TRY(this->size(header));
  const auto row =
      KORVANE_TRY(or_error(snapshot_.get(BLOCKS, header.height), HistoryError::capture_failed));
  if (!row || row->size() != size || size - Header::BYTES > ledger::LONGEST_BODY) {
    return refuse(HistoryError::body_unavailable);
  }
  const auto encoded = KORVANE_TRY(or_error(header.encode(), HistoryError::capture_failed));
  if (!equal(row->first<Header::BYTES>(), encoded)) return refuse(HistoryError::body_unavailable);
  return FrameView{encoded, row->subspan(Header::BYTES)};
}

}  // namespace korvane::chain_store
