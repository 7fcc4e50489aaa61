#include "node/recipient_directory/journal.hpp"

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::recipient_directory {

using addresses::EVIDENCE_BYTES;
using addresses::MOST_RECORDS;
using database::Failure;
using database::ReadTransaction;
using database::Table;
using database::WriteTransaction;

namespace {

constexpr Table<std::string_view> META{"directory-v3-meta"};
constexpr Table<std::uint64_t> PAGES{"directory-v3-pages"};
constexpr Table<std::uint64_t> RANGES{"directory-v3-ranges"};
constexpr Table<std::uint64_t> HEADS{"directory-v3-signed-heads"};
constexpr Table<std::uint64_t> SOURCES{"directory-v3-sources"};
constexpr Table<std::uint64_t> EVIDENCE{"directory-v3-equivocation"};
constexpr Table<ByteView> EVIDENCE_IDS{"directory-v3-evidence-ids"};
constexpr Table<ByteView> BLOCKED{"directory-v3-blocked"};

constexpr std::string_view BINDING = "chain-anchor-binding";
constexpr std::string_view STORED = "stored-cursor";
constexpr std::string_view PUBLISHED = "published-cursor";
constexpr std::string_view SUFFIX = "quarantined-suffix";

std::unexpected<Failure> damaged() { return std::unexpected(Failure::damaged); }

void write(ByteWriter& writer, const Position& position) {
  writer.u64(position.count).bytes(position.hash);
}
Bytes encoded(const Position& position) {
  ByteWriter writer(40);
  write(writer, position);
  return std::move(writer).take();
}

DatabaseResult<std::optional<Position>> read_cursor(const ReadTransaction& read,
                                                    std::string_view key) {
  const auto value = KORVANE_TRY(read.get(META, key));
  if (!value) return std::nullopt;
  ByteReader reader(*value, "");
  const auto position = read_position(reader);
  if (!position || reader.remaining() > 0) return damaged();
  return *position;
}

DatabaseResult<> write_head(WriteTransaction& write, const SignedHead& head) {
  return write.put_parts(HEADS, head.position.count, {head.position.hash, head.bytes});
}

DatabaseResult<> add_sources(WriteTransaction& write, std::uint64_t start, std::uint64_t end,
                             const Id& source) {
  for (std::uint64_t record = start + 1; record <= end; ++record) {
    const auto value = KORVANE_TRY(write.get(SOURCES, record));
    Bytes sources;
    if (value) sources.assign(value->begin(), value->end());
    if (sources.size() % Id::size() != 0) return damaged();
    bool known = sources.size() >= MOST_SOURCES * Id::size();
    for (std::size_t i = 0; i < sources.size(); i += Id::size()) {
      known = known || equal(ByteView(sources).subspan(i, Id::size()), source);
    }
    if (known) continue;
    append(sources, source);
    KORVANE_TRY(write.put(SOURCES, record, sources));
  }
  return {};
}

DatabaseResult<> write_stored(WriteTransaction& write, const Position& end, bool published) {
  const Bytes cursor = encoded(end);
  KORVANE_TRY(write.put(META, STORED, cursor));
  if (published) KORVANE_TRY(write.put(META, PUBLISHED, cursor));
  return {};
}

}  // namespace

Result<Position> read_position(ByteReader& reader) {
  Position position;
  position.count = KORVANE_TRY(reader.u64());
  position.hash = KORVANE_TRY(reader.fixed<32>());
  if (position.count > MOST_RECORDS || (position.count == 0) != (position.hash == Id())) {
    return fail("impossible position");
  }
  return position;
}

DatabaseResult<Journal> Journal::open(const std::filesystem::path& path, const Id& binding) {
  auto opened = database::Database::open(path);
  if (!opened && opened.error() == Failure::missing) opened = database::Database::create(path);
  if (!opened) return std::unexpected(opened.error());
  Journal journal(*std::move(opened));
  {
    const auto read = KORVANE_TRY(journal.database_.read());
    const auto bound = read.get(META, BINDING);
    if (bound) {
      if (!*bound || !equal(**bound, binding)) return std::unexpected(Failure::refused);
      return journal;
    }
    if (bound.error() != Failure::missing) return std::unexpected(bound.error());
    const auto tables = KORVANE_TRY(read.tables());
    if (!tables.empty()) return std::unexpected(Failure::refused);  // another program's database
  }
  auto write = KORVANE_TRY(journal.database_.write());
  KORVANE_TRY(write.create(META));
  KORVANE_TRY(write.put(META, BINDING, binding));
  for (const auto& table : {PAGES, RANGES, HEADS, SOURCES, EVIDENCE}) {
    KORVANE_TRY(write.create(table));
  }
  for (const auto& table : {EVIDENCE_IDS, BLOCKED}) KORVANE_TRY(write.create(table));
  KORVANE_TRY(write.commit());
  return journal;
}

DatabaseResult<Journal::State> Journal::state() const {
  const auto read = KORVANE_TRY(database_.read());
  State state;
  const auto stored = KORVANE_TRY(read_cursor(read, STORED));
  const auto published = KORVANE_TRY(read_cursor(read, PUBLISHED));
  state.stored = stored.value_or(Position());
  state.published = published.has_value();
  if (published && *published != state.stored) return damaged();

  auto blocked = KORVANE_TRY(read.range(BLOCKED));
  for (;;) {
    const auto row = KORVANE_TRY(blocked.next());
    if (!row) break;
    if (row->key.size() != Id::size()) return damaged();
    state.quarantine.block(fixed_bytes(row->key.first<Id::size()>()));
  }
  const auto suffix = KORVANE_TRY(read.get(META, SUFFIX));
  if (suffix) {
    if (suffix->size() != 8) return damaged();
    const auto from = load_le<std::uint64_t>(suffix->data());
    if (from < 1 || from > MOST_RECORDS) return damaged();
    state.quarantine.block_from(from);
  }
  return state;
}

DatabaseResult<> Journal::each_page(
    const std::function<DatabaseResult<>(std::uint64_t, ByteView)>& visit) const {
  const auto read = KORVANE_TRY(database_.read());
  auto pages = KORVANE_TRY(read.range(PAGES));
  for (;;) {
    const auto row = KORVANE_TRY(pages.next());
    if (!row) return {};
    KORVANE_TRY(visit(row->key, row->value));
  }
}

DatabaseResult<> Journal::each_source(
    const std::function<DatabaseResult<>(std::uint64_t, const Id&)>& visit) const {
  const auto read = KORVANE_TRY(database_.read());
  auto sources = KORVANE_TRY(read.range(SOURCES));
  for (;;) {
    const auto row = KORVANE_TRY(sources.next());
    if (!row) return {};
    if (row->value.size() % Id::size() != 0 || row->value.size() > MOST_SOURCES * Id::size()) {
      return damaged();
    }
    for (ByteView rest = row->value; !rest.empty(); rest = rest.subspan(Id::size())) {
      KORVANE_TRY(visit(row->key, fixed_bytes(rest.first<Id::size()>())));
    }
  }
}

DatabaseResult<> Journal::append(const Page& page) {
  const auto& [records, head, start, end] = page.contents;
  auto write = KORVANE_TRY(database_.write());
  const auto stored = KORVANE_TRY(read_cursor(write, STORED));
  const std::uint64_t had = stored ? stored->count : 0;
  KORVANE_REQUIRE(start.count <= had && had < end.count, "a page leaves a gap in the directory");
  KORVANE_TRY(write.put(PAGES, end.count, page.bytes));
  ByteWriter range(120);
  for (const Position& position : {head, start, end}) recipient_directory::write(range, position);
  KORVANE_TRY(write.put(RANGES, end.count, range.view()));
  if (page.source) KORVANE_TRY(add_sources(write, start.count, end.count, *page.source));
  if (page.head != nullptr) KORVANE_TRY(write_head(write, *page.head));
  const auto published = KORVANE_TRY(read_cursor(write, PUBLISHED));
  KORVANE_TRY(write_stored(write, end, published || page.head != nullptr));
  return write.commit();
}

DatabaseResult<> Journal::add_source(std::uint64_t start, std::uint64_t end, const Id& source) {
  auto write = KORVANE_TRY(database_.write());
  KORVANE_TRY(add_sources(write, start, end, source));
  return write.commit();
}

DatabaseResult<> Journal::keep_head(const SignedHead& head) {
  auto write = KORVANE_TRY(database_.write());
  KORVANE_TRY(write_head(write, head));
  const auto stored = KORVANE_TRY(read_cursor(write, STORED));
  KORVANE_TRY(write_stored(write, stored.value_or(Position()), true));
  return write.commit();
}

DatabaseResult<std::optional<Bytes>> Journal::page(std::uint64_t head, std::uint64_t start,
                                                   std::size_t most_records) const {
  const auto read = KORVANE_TRY(database_.read());
  auto ranges = KORVANE_TRY(read.range(RANGES, start + 1, head));
  const auto range = KORVANE_TRY(ranges.next());
  if (!range) return std::nullopt;
  ByteReader reader(range->value, "");
  std::ignore = read_position(reader);
  const auto first = read_position(reader);
  if (!first) return damaged();
  if (first->count > start || range->key - first->count > most_records) return std::nullopt;
  const auto page = KORVANE_TRY(read.get(PAGES, range->key));
  if (!page) return damaged();
  return Bytes(page->begin(), page->end());
}

DatabaseResult<std::optional<SignedHead>> Journal::newest_head(std::uint64_t most) const {
  const auto read = KORVANE_TRY(database_.read());
  auto heads = KORVANE_TRY(read.range(HEADS, 0, most));
  const auto row = KORVANE_TRY(heads.next_back());
  if (!row) return std::nullopt;
  if (row->value.size() != Id::size() + SignedHead::BYTES) return damaged();
  return SignedHead{{row->key, fixed_bytes(row->value.first<Id::size()>())},
                    fixed_bytes(row->value.last<SignedHead::BYTES>())};
}

DatabaseResult<bool> Journal::block(std::span<const Id> fingerprints, const Quarantine& quarantine,
                                    const Evidence* evidence) {
  auto write = KORVANE_TRY(database_.write());
  for (const Id& fingerprint : fingerprints) {
    if (quarantine.blocks(fingerprint)) KORVANE_TRY(write.put(BLOCKED, fingerprint, Bytes{1}));
  }
  if (quarantine.from()) {
    std::uint8_t suffix[8];
    store_le(suffix, *quarantine.from());
    KORVANE_TRY(write.put(META, SUFFIX, suffix));
  }
  bool added = false;
  if (evidence != nullptr) {
    const auto known = KORVANE_TRY(write.get(EVIDENCE, evidence->position));
    added = !known;
  }
  if (added) {
    std::uint8_t position[8];
    store_le(position, evidence->position);
    KORVANE_TRY(write.put(EVIDENCE, evidence->position, evidence->bytes));
    KORVANE_TRY(write.put(EVIDENCE_IDS, evidence->id, position));
  }
  KORVANE_TRY(write.commit());
  return added;
}

DatabaseResult<std::optional<Journal::Evidence>> Journal::next_evidence(std::uint64_t after) const {
  const auto read = KORVANE_TRY(database_.read());
  auto all = KORVANE_TRY(read.range(EVIDENCE, after + 1, MOST_RECORDS));
  const auto row = KORVANE_TRY(all.next());
  if (!row) return std::nullopt;
  if (row->value.size() != EVIDENCE_BYTES) return damaged();
  return Evidence{row->key, crypto::sha256(row->value),
                  Bytes(row->value.begin(), row->value.end())};
}

DatabaseResult<std::optional<Bytes>> Journal::evidence(const Id& id) const {
  const auto read = KORVANE_TRY(database_.read());
  const auto position = KORVANE_TRY(read.get(EVIDENCE_IDS, id));
  if (!position) return std::nullopt;
  if (position->size() != 8) return damaged();
  const auto value = KORVANE_TRY(read.get(EVIDENCE, load_le<std::uint64_t>(position->data())));
  if (!value || crypto::sha256(*value) != id) return damaged();
  return Bytes(value->begin(), value->end());
}

}  // namespace korvane::recipient_directory
