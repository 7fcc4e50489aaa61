#include "node/publication/export_directory/file_part.hpp"

#include "foundation/crypto/hashing/blake3.hpp"

namespace korvane::publication {

Result<> read_in_slices(const ContentPart& part, const std::function<Result<>(ByteView)>& take) {
  if (const auto* bytes = std::get_if<ByteView>(&part)) {
    for (ByteView left = *bytes; !left.empty();) {
      const ByteView slice = left.first(std::min(left.size(), SLICE_BYTES));
      KORVANE_TRY(take(slice));
      left = left.subspan(slice.size());
    }
    return {};
  }
  const FilePart& stored = std::get<FilePart>(part);
  Bytes buffer(std::min<std::uint64_t>(stored.size, SLICE_BYTES));
  for (std::uint64_t done = 0; done < stored.size;) {
    const std::span slice =
        std::span(buffer).first(std::min<std::uint64_t>(stored.size - done, SLICE_BYTES));
    const auto count = system::read_at(stored.file->descriptor(), stored.offset + done, slice);
    if (count != slice.size()) return fail("zer2 public artifact read failed");
    KORVANE_TRY(take(slice));
    done += slice.size();
  }
  return {};
}

Result<Id> blake3_of(const ContentPart& part) {
  crypto::Hasher hasher;
  KORVANE_TRY(read_in_slices(part, [&](ByteView slice) -> Result<> {
    hasher.update(slice);
    return {};
  }));
  return hasher.finish();
}

Result<bool> holds_exactly(const FilePart& part, ByteView bytes) {
  bool same = part.size == bytes.size();
  if (!same) return false;
  KORVANE_TRY(read_in_slices(part, [&](ByteView slice) -> Result<> {
    same = same && equal(slice, bytes.first(slice.size()));
    bytes = bytes.subspan(slice.size());
    return {};
  }));
  return same;
}

}  // namespace korvane::publication
