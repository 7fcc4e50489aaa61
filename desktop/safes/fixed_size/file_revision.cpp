#include "desktop/safes/fixed_size/file_revision.hpp"

#include <algorithm>

#include "desktop/safes/fixed_size/index.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::safes {
namespace {

constexpr std::string_view DATA = "KRFX0001/data";

}  // namespace

SafeResult<FileRevision> FileRevision::create(const Slot& slot, const ItemId& entry_id,
                                              const ItemId& revision, std::uint64_t size) {
  const ItemId none;
  if (slot.slot > 1 || slot.id == none || entry_id == none || revision == none) return malformed();
  const std::uint64_t chunks = units_for(size);
  if (slot.units < FIRST_DATA_UNIT || chunks > slot.units - FIRST_DATA_UNIT) {
    return std::unexpected(SafeError::limit);
  }
  return FileRevision{.safe_id = slot.id,
                      .entry_id = entry_id,
                      .revision = revision,
                      .size = size,
                      .units = slot.units,
                      .chunks = static_cast<std::uint32_t>(chunks),
                      .slot = slot.slot};
}

SecretArray<32> FileRevision::key(KeyView slot_key) const {
  ByteWriter info(64);
  info.text(DATA).u8(slot).bytes(entry_id).bytes(revision);
  return crypto::derive(slot_key, safe_id.bytes, info.view());
}

SafeResult<FileRevision::Binding> FileRevision::binding(std::uint32_t unit,
                                                        std::uint32_t chunk) const {
  if (chunk >= chunks || !is_data_unit(unit, units)) return malformed();
  const std::uint64_t before = std::uint64_t{chunk} * PLAIN_UNIT_BYTES;
  const auto length =
      static_cast<std::uint32_t>(std::min<std::uint64_t>(size - before, PLAIN_UNIT_BYTES));
  ByteWriter writer(98);
  writer.text(DATA).bytes(safe_id).u32(UNIT_BYTES).u32(SEGMENT_UNITS).u32(units / SEGMENT_UNITS);
  writer.u8(slot).u32(unit).bytes(entry_id).bytes(revision).u32(chunk).u32(chunks).u64(size);
  writer.u32(length);
  return Binding{length, std::move(writer).take()};
}

SafeResult<> FileRevision::seal(KeyView data_key, std::uint32_t unit, std::uint32_t chunk,
                                std::span<std::uint8_t> record, const RandomSource& random) const {
  if (record.size() != UNIT_BYTES) return malformed();
  const Binding binding = KORVANE_TRY(this->binding(unit, chunk));
  std::ranges::fill(record.subspan(CHUNK_AT + binding.length), std::uint8_t{0});
  return seal_record(record, data_key, binding.associated, random);
}

SafeResult<ByteView> FileRevision::open(KeyView data_key, std::uint32_t unit, std::uint32_t chunk,
                                        std::span<std::uint8_t> record) const {
  if (record.size() != UNIT_BYTES) return malformed();
  const Binding binding = KORVANE_TRY(this->binding(unit, chunk));
  const ByteView inner = KORVANE_TRY(open_record(record, data_key, binding.associated));
  const auto is_zero = [](std::uint8_t byte) { return byte == 0; };
  if (!std::ranges::all_of(inner.subspan(binding.length), is_zero)) return malformed();
  return inner.first(binding.length);
}

}  // namespace korvane::safes
