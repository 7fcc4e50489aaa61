#include "desktop/safes/fixed_size/fixed_safe.hpp"

#include <algorithm>
#include <utility>

#include "desktop/safes/fixed_size/enrollment.hpp"
#include "desktop/safes/standard/new_folder.hpp"

namespace korvane::safes {

SafeResult<FixedSafe> FixedSafe::create(const Path& folder, std::string_view password,
                                        std::optional<std::string_view> decoy_password,
                                        const Cancellation& cancellation) {
  NewSlot owner = KORVANE_TRY(prepare_owner(SEGMENT_UNITS, password, decoy_password));
  auto place = KORVANE_TRY(NewFolder::beside(folder));
  const auto make = [&]() -> SafeResult<OwnerSafe> {
    auto segments = KORVANE_TRY(SegmentWriter::create(place.path(), cancellation));
    return enroll(segments, std::move(owner), password, decoy_password);
  };
  OwnerSafe safe = KORVANE_TRY(make());
  KORVANE_TRY(place.publish());
  auto opened = KORVANE_TRY(SegmentWriter::open(folder));
  auto segments = std::make_unique<SegmentWriter>(std::move(opened));
  safe.media = segments.get();
  return FixedSafe(std::move(segments), std::move(safe));
}

SafeResult<FixedSafe> FixedSafe::open(const Path& folder, std::string_view password,
                                      bool read_only) {
  std::unique_ptr<Segments> segments;
  if (!read_only) {
    auto opened = SegmentWriter::open(folder);
    if (opened) {
      segments = std::make_unique<SegmentWriter>(*std::move(opened));
    } else if (opened.error() != SafeError::no_access) {
      return std::unexpected(opened.error());
    }
  }
  const bool writes = segments != nullptr;
  if (!writes) {
    auto opened = KORVANE_TRY(Segments::open_access(folder, false));
    segments = std::make_unique<Segments>(std::move(opened));
  }
  OpenedSlot found = KORVANE_TRY(find_slot(*segments, password));
  if (writes && found.wrap.owner) {
    OwnerSafe owner{segments.get(), std::move(found.wrap), found.slot.slot};
    KORVANE_TRY(owner.restore_copies());
    return FixedSafe(std::move(segments), std::move(owner));
  }
  ReadOnlyView view{std::move(found.chain.entries), std::move(found.wrap.key), found.slot};
  return FixedSafe(std::move(segments), std::move(view));
}

bool FixedSafe::can_manage_decoy() const {
  const auto* const owner = std::get_if<OwnerSafe>(&view_);
  return owner != nullptr && owner->wrap.grant;
}

SafeResult<std::vector<IndexEntry>> FixedSafe::index() const {
  if (const auto* const owner = std::get_if<OwnerSafe>(&view_)) return owner->entries();
  return std::get<ReadOnlyView>(view_).entries;
}

SafeResult<std::vector<FixedEntry>> FixedSafe::entries() const {
  std::vector<IndexEntry> entries = KORVANE_TRY(index());
  std::vector<FixedEntry> list;
  list.reserve(entries.size());
  for (IndexEntry& entry : entries) {
    list.push_back({std::move(entry.name), entry.id, entry.parent, entry.size, !entry.units});
  }
  return list;
}

SafeResult<> FixedSafe::export_file(const ItemId& id, const Path& destination,
                                    const Task& task) const {
  const std::vector<IndexEntry> entries = KORVANE_TRY(index());
  const auto entry = std::ranges::find(entries, id, &IndexEntry::id);
  if (entry == entries.end()) return std::unexpected(SafeError::invalid_name);
  const auto read = [&](const std::function<SafeResult<>(ByteView)>& take) {
    const auto take_and_tell = [&](ByteView chunk) -> SafeResult<> {
      if (task.is_cancelled()) return std::unexpected(SafeError::io);
      KORVANE_TRY(take(chunk));
      task.advance(chunk.size());
      return {};
    };
    if (const auto* const owner = std::get_if<OwnerSafe>(&view_)) {
      const Slot slot{owner->wrap.id, segments_->units(), owner->slot};
      return read_file(*segments_, slot, owner->wrap.key.view(), *entry, take_and_tell);
    }
    const auto& view = std::get<ReadOnlyView>(view_);
    return read_file(*segments_, view.slot, view.key.view(), *entry, take_and_tell);
  };

  KORVANE_TRY(read([](ByteView) -> SafeResult<> { return {}; }));
  ExportFile target = KORVANE_TRY(segments_->export_(destination));
  KORVANE_TRY(read([&](ByteView chunk) { return or_safe_error(target.write(chunk)); }));
  return map_error(target.publish(), [&](const system::FileError& error) {
    return export_error(destination, error);
  });
}

SafeResult<> FixedSafe::put_files(bool decoy, std::span<const NewFile> files, const Task& task,
                                  std::size_t* stored) {
  auto* const owner = std::get_if<OwnerSafe>(&view_);
  if (owner == nullptr) return std::unexpected(SafeError::read_only);
  KORVANE_TRY(segments_->check_in_place());
  KORVANE_TRY(owner->put_files(decoy, files, task, stored));
  return segments_->check_in_place();
}

}  // namespace korvane::safes
