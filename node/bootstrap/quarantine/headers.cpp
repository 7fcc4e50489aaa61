#include "node/bootstrap/quarantine/database_directory.hpp"
#include "node/bootstrap/quarantine/quarantine.hpp"

// The headers of a quarantine.
namespace korvane::bootstrap {

using database::Database;
using database::ReadTransaction;
using ledger::Header;

namespace {

// While a run is verified it lies in memory several times.
constexpr std::uint64_t HISTORY_BYTES = 1472;  // of each header
constexpr std::uint64_t PREFIX_BYTES = 216;    // a header and its id

}  // namespace

Result<> step(BlockPosition& cursor, const Header& header) {
  const auto id = header.id();
  if (cursor.height == 0 || header.height != cursor.height || !id || *id != cursor.block_id) {
    return fail("bootstrap reverse header differs from requested block");
  }
  cursor = {cursor.height - 1, header.parent_id};
  return {};
}

Result<> Quarantine::put_headers(std::span<const Header> headers) {
  bool bounded = !headers.empty() && headers.size() <= MOST_HEADERS;
  for (std::size_t i = 1; bounded && i < headers.size(); ++i) {
    bounded = headers[i].height == headers[i - 1].height + 1;
  }
  if (!bounded) return fail("bootstrap header batch is not a bounded consecutive range");
  for (const Header& header : headers) {
    if (header.chain_id != manifest_.network_id || header.height == 0 ||
        header.height > manifest_.head_height) {
      return fail("bootstrap header is outside quarantine history");
    }
  }
  auto write = KORVANE_TRY(or_text(database_.write(), "bootstrap header write unavailable"));
  bool changed = false;
  for (const Header& header : headers) {
    const auto bytes = KORVANE_TRY(or_text(header.encode(), "bootstrap header encoding invalid"));
    const auto stored =
        KORVANE_TRY(or_text(write.get(HEADERS, header.height), "bootstrap header read failed"));
    if (stored && !equal(*stored, bytes)) return fail("bootstrap conflicting header preserved");
    if (stored) continue;
    KORVANE_TRY(or_text(write.put(HEADERS, header.height, bytes), "bootstrap header write failed"));
    changed = true;
  }
  if (!changed) return {};
  return or_text(write.commit(), "bootstrap header commit failed");
}

Result<BlockPosition> Quarantine::put_reverse_headers(const BlockPosition& cursor,
                                                      std::span<const Header> headers) {
  if (headers.empty() || headers.size() > MOST_HEADERS) {
    return fail("bootstrap reverse header batch bound rejected");
  }
  auto write = KORVANE_TRY(or_text(database_.write(), "bootstrap reverse write"));
  BlockPosition next{manifest_.head_height, manifest_.head_id};
  {
    auto rows = KORVANE_TRY(or_text(write.range(REVERSE_HEADERS), "bootstrap reverse read"));
    const auto lowest = KORVANE_TRY(or_text(rows.next(), "bootstrap reverse read"));
    if (lowest) {
      const Header header = KORVANE_TRY(or_text(Header::decode(lowest->value, manifest_.network_id),
                                                "bootstrap reverse header encoding rejected"));
      if (header.height != lowest->key || header.height == 0) {
        return fail("bootstrap reverse header index differs");
      }
      next = {header.height - 1, header.parent_id};
    }
  }
  if (cursor != next) return fail("bootstrap reverse batch does not start at the durable cursor");
  for (const Header& header : headers) {
    if (header.chain_id != manifest_.network_id) {
      return fail("bootstrap reverse header network differs");
    }
    KORVANE_TRY(step(next, header));
    const auto bytes =
        KORVANE_TRY(or_text(header.encode(), "bootstrap reverse header encoding rejected"));
    KORVANE_TRY(or_text(write.put(REVERSE_HEADERS, header.height, bytes),
                        "bootstrap reverse header write"));
    KORVANE_TRY(
        or_text(write.erase(HEADERS, header.height), "bootstrap forward header retirement failed"));
  }
  KORVANE_TRY(or_text(write.commit(), "bootstrap reverse header commit"));
  return next;
}

Result<std::uint64_t> Quarantine::next_header(const Deadline& deadline) const {
  const auto read = KORVANE_TRY(or_text(database_.read(), "bootstrap header progress unavailable"));
  auto rows = KORVANE_TRY(or_text(read.range(HEADERS), "bootstrap header progress unreadable"));
  for (std::uint64_t next = 1;; ++next) {
    KORVANE_TRY(check_time(deadline));
    const auto row = KORVANE_TRY(or_text(rows.next(), "bootstrap cached header unreadable"));
    if (!row) return next;
    if (row->key != next || next > manifest_.head_height) {
      return fail("bootstrap cached header range is not contiguous");
    }
    const Header header = KORVANE_TRY(or_text(Header::decode(row->value, manifest_.network_id),
                                              "bootstrap cached header malformed"));
    if (header.height != next) return fail("bootstrap cached header index differs");
  }
}

Result<BlockPosition> Quarantine::reverse_cursor(const Deadline& deadline) const {
  const auto read = KORVANE_TRY(or_text(database_.read(), "bootstrap reverse read"));
  auto rows = KORVANE_TRY(or_text(read.range(REVERSE_HEADERS), "bootstrap reverse read"));
  BlockPosition cursor{manifest_.head_height, manifest_.head_id};
  for (;;) {
    KORVANE_TRY(check_time(deadline));
    const auto row = KORVANE_TRY(or_text(rows.next_back(), "bootstrap reverse header read"));
    if (!row) return cursor;
    if (row->key != cursor.height) return fail("bootstrap reverse header range differs");
    const Header header = KORVANE_TRY(or_text(Header::decode(row->value, manifest_.network_id),
                                              "bootstrap reverse header encoding rejected"));
    KORVANE_TRY(step(cursor, header));
  }
}

Result<std::vector<Header>> Quarantine::reverse_suffix(const BlockPosition& cursor,
                                                       const Deadline& deadline) const {
  const BlockPosition stored = KORVANE_TRY(reverse_cursor(deadline));
  if (stored != cursor) return fail("bootstrap reverse header parent differs");
  std::vector<Header> headers;
  headers.reserve(manifest_.head_height - cursor.height);
  const auto read = KORVANE_TRY(or_text(database_.read(), "bootstrap reverse read"));
  auto rows = KORVANE_TRY(or_text(read.range(REVERSE_HEADERS), "bootstrap reverse read"));
  for (;;) {
    KORVANE_TRY(check_time(deadline));
    const auto row = KORVANE_TRY(or_text(rows.next(), "bootstrap reverse header read"));
    if (!row) return headers;
    const Header header = KORVANE_TRY(or_text(Header::decode(row->value, manifest_.network_id),
                                              "bootstrap reverse header encoding rejected"));
    headers.push_back(header);
  }
}

Result<Budget::Reservation> Quarantine::reserve_history() const {
  const auto bytes = checked_mul<std::uint64_t>(manifest_.head_height, HISTORY_BYTES);
  if (!bytes) return fail("bootstrap header memory overflow");
  return or_text(budget_.reserve(*bytes), "bootstrap header memory unavailable");
}

Result<HeaderHistory> Quarantine::headers_bounded(const Deadline& deadline) const {
  HeaderHistory history;
  history.reservation = KORVANE_TRY(reserve_history());
  history.headers.reserve(manifest_.head_height);
  const auto read = KORVANE_TRY(or_text(database_.read(), "bootstrap header read unavailable"));
  for (std::uint64_t height = 1; height <= manifest_.head_height; ++height) {
    KORVANE_TRY(check_time(deadline));
    const auto row =
        KORVANE_TRY(or_text(read.get(HEADERS, height), "bootstrap header read failed"));
    if (!row) return fail("bootstrap complete header history not acquired");
    const Header header = KORVANE_TRY(
        or_text(Header::decode(*row, manifest_.network_id), "bootstrap cached header malformed"));
    history.headers.push_back(header);
  }
  return history;
}

Result<RetainedPrefix> Quarantine::forward_prefix(const Deadline& deadline) const {
  return prefix_in(database_, deadline);
}

Result<RetainedPrefix> Quarantine::other_forward_prefix(const Path& directory,
                                                        const Deadline& deadline) const {
  KORVANE_TRY(check_time(deadline));
  const auto cache = KORVANE_TRY(or_text(budget_.reserve(DATABASE_CACHE_BYTES),
                                         "bootstrap quarantine cache memory unavailable"));
  const auto database = KORVANE_TRY(open_database(directory));
  if (!database) return fail("initialized native database missing");
  return prefix_in(*database, deadline);
}

Result<RetainedPrefix> Quarantine::prefix_in(const Database& database,
                                             const Deadline& deadline) const {
  const auto read = KORVANE_TRY(or_text(database.read(), "bootstrap prefix read failed"));
  const std::uint64_t stored =
      KORVANE_TRY(or_text(read.length(HEADERS), "bootstrap prefix table unavailable"));
  const std::uint64_t most = std::min(manifest_.head_height, stored);
  RetainedPrefix prefix;
  prefix.reservation = KORVANE_TRY(
      or_text(budget_.reserve(most * PREFIX_BYTES), "bootstrap prefix memory unavailable"));
  prefix.headers.reserve(most);
  prefix.ids.reserve(most);
  auto rows = KORVANE_TRY(or_text(read.range(HEADERS), "bootstrap prefix iteration failed"));
  Id parent = manifest_.genesis_id;
  for (std::uint64_t height = 1; height <= most; ++height) {
    KORVANE_TRY(check_time(deadline));
    const auto row = KORVANE_TRY(or_text(rows.next(), "bootstrap prefix row unavailable"));
    if (!row) break;
    const Header header = KORVANE_TRY(or_text(Header::decode(row->value, manifest_.network_id),
                                              "bootstrap prefix header encoding rejected"));
    if (row->key != height || header.height != height || header.parent_id != parent) break;
    parent = KORVANE_TRY(or_text(header.id(), "bootstrap prefix header encoding rejected"));
    prefix.headers.push_back(header);
    prefix.ids.push_back(parent);
  }
  return prefix;
}

}  // namespace korvane::bootstrap
