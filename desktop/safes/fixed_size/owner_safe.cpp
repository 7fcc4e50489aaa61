#include "desktop/safes/fixed_size/owner_safe.hpp"

#include <algorithm>
#include <optional>
#include <utility>

#include "desktop/safes/fixed_size/file_revision.hpp"
#include "desktop/safes/fixed_size/free_units.hpp"

namespace korvane::safes {
namespace {

const ItemId TOP;

// One of the slots as a commit needs it.
struct View {
  Slot slot;
  const SecretArray<32>* key = nullptr;
  SecretArray<32> seed;
  RootChain chain;

  UsedUnits used() const { return {data_units(chain.entries), chain.previous_units}; }
};

SafeResult<View> read_view(const Media& media, const Slot& slot, const SecretArray<32>& key) {
  View view{slot, &key, slot.metadata_seed(key.view()), {}};
  view.chain = KORVANE_TRY(read_chain(media, slot, view.seed.view()));
  return view;
}

SafeResult<> commit(Media& media, const View& view, const NextIndex& next) {
  return DecoyUpdate{.new_units = {},
                     .index_pages = next.pages,
                     .root = next.root,
                     .units = view.slot.units,
                     .slot = view.slot.slot,
                     .root_position = view.chain.position}
      .commit(media);
}

// Gives the units free that only the index before the current one names.
SafeResult<> forget_previous(Media& media, View& view) {
  const NextIndex same = KORVANE_TRY(
      seal_next(view.slot, view.seed.view(), view.chain, view.chain.index, view.chain.root.epoch));
  KORVANE_TRY(commit(media, view, same));
  view.chain = KORVANE_TRY(read_chain(media, view.slot, view.seed.view()));
  return {};
}

// `other_slot` may be null.
SafeResult<std::vector<std::uint32_t>> find_room(Media& media, View& target, View* other_slot,
                                                 std::uint32_t needed) {
  const auto try_plan = [&] {
    const UsedUnits others = other_slot != nullptr ? other_slot->used() : UsedUnits{};
    return plan(media.units(), target.used(), &others, needed);
  };
  auto units = try_plan();
  const auto is_full = [&] { return !units && units.error() == SafeError::limit; };
  if (!is_full()) return units;

  std::size_t in_use = FIRST_DATA_UNIT + needed + target.used().current.size();
  if (other_slot != nullptr) in_use += other_slot->used().current.size();
  if (in_use > media.units()) return units;
  for (View* view : {&target, other_slot}) {
    if (!is_full() || view == nullptr) break;
    KORVANE_TRY(forget_previous(media, *view));
    units = try_plan();
  }
  return units;
}

SafeResult<> write_content(Media& media, const FileRevision& revision, const SecretArray<32>& key,
                           const std::vector<std::uint32_t>& units,
                           const system::Descriptor& source) {
  const SecretArray<32> data_key = revision.key(key.view());
  SecretBytes record(UNIT_BYTES);
  const std::span<std::uint8_t> inner =
      std::span(record.data(), record.size()).subspan(FileRevision::CHUNK_AT, PLAIN_UNIT_BYTES);
  std::uint64_t offset = 0;
  for (std::uint32_t i = 0; i < units.size(); ++i) {
    const auto length = std::min<std::uint64_t>(revision.size - offset, PLAIN_UNIT_BYTES);
    const auto read = system::read_at(source.number(), offset, inner.first(length));
    if (!read || *read != length) return std::unexpected(SafeError::io);
    KORVANE_TRY(revision.seal(data_key.view(), units[i], i, record));
    KORVANE_TRY(media.write(units[i], 0, record));
    offset += length;
  }
  // One more byte: the file has grown, and this is not all of it.
  const auto more = system::read_at(source.number(), offset, inner.first(1));
  if (!more) return std::unexpected(SafeError::io);
  if (*more != 0) return std::unexpected(SafeError::invalid_format);
  return {};
}

}  // namespace

SafeResult<std::vector<IndexEntry>> OwnerSafe::entries() const {
  auto view = KORVANE_TRY(read_view(*media, {wrap.id, media->units(), slot}, wrap.key));
  return std::move(view.chain.entries);
}

SafeResult<> OwnerSafe::put_file(bool decoy, std::string_view name, std::uint64_t size,
                                 const system::Descriptor& source) {
  View own = KORVANE_TRY(read_view(*media, {wrap.id, media->units(), slot}, wrap.key));
  KORVANE_TRY(validate_name(name));
  std::optional<View> granted;
  if (wrap.grant) {
    const Slot place{wrap.id, media->units(), other(slot)};
    granted = KORVANE_TRY(read_view(*media, place, wrap.grant->key));
  }
  if (decoy && !granted) return std::unexpected(SafeError::read_only);
  View& target = decoy ? *granted : own;
  View* const other_slot = decoy ? &own : granted ? &*granted : nullptr;

  IndexEntry entry;
  entry.name = name;
  entry.size = size;
  entry.id = KORVANE_TRY(random_item_id());
  entry.revision = KORVANE_TRY(random_item_id());
  std::vector<IndexEntry> entries = target.chain.entries;
  const auto replaced = std::ranges::find_if(
      entries, [&](const IndexEntry& one) { return one.parent == TOP && one.name == name; });
  if (replaced != entries.end()) {
    if (!replaced->units) return std::unexpected(SafeError::invalid_name);
    entry.id = replaced->id;
    entries.erase(replaced);
  }
  const FileRevision revision =
      KORVANE_TRY(FileRevision::create(target.slot, entry.id, entry.revision, size));
  const auto units = KORVANE_TRY(find_room(*media, target, other_slot, revision.chunks));
  entry.units = units;
  entries.insert(std::ranges::upper_bound(entries, entry.id, {}, &IndexEntry::id),
                 std::move(entry));
  const SecretBytes plaintext = KORVANE_TRY(index::encode(media->units(), entries));
  const NextIndex next = KORVANE_TRY(
      seal_next(target.slot, target.seed.view(), target.chain, plaintext, target.chain.root.epoch));

  KORVANE_TRY(write_content(*media, revision, *target.key, units, source));
  return commit(*media, target, next);
}

SafeResult<> read_file(const Media& media, const Slot& slot, KeyView slot_key,
                       const IndexEntry& entry, const std::function<SafeResult<>(ByteView)>& take) {
  if (!entry.units) return std::unexpected(SafeError::invalid_name);
  const FileRevision revision =
      KORVANE_TRY(FileRevision::create(slot, entry.id, entry.revision, entry.size));
  const SecretArray<32> data_key = revision.key(slot_key);
  constexpr std::size_t AHEAD = 64;
  const std::span<const std::uint32_t> units = *entry.units;
  SecretBytes record(UNIT_BYTES);
  for (std::uint32_t i = 0; i < units.size(); ++i) {
    if (i % AHEAD == 0) media.expect(units.subspan(i, std::min(2 * AHEAD, units.size() - i)));
    KORVANE_TRY(media.read(units[i], 0, record));
    const ByteView chunk = KORVANE_TRY(revision.open(data_key.view(), units[i], i, record));
    KORVANE_TRY(take(chunk));
  }
  return {};
}

}  // namespace korvane::safes
