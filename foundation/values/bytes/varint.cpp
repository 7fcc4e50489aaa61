#include "foundation/values/bytes/varint.hpp"

namespace korvane {

std::expected<std::uint64_t, VarintFailure> read_varint(ByteReader& reader) {
  std::uint64_t value = 0;
  for (unsigned shift = 0; shift < 70; shift += 7) {
    const auto byte = reader.u8();
    if (!byte) return std::unexpected(VarintFailure::truncated);
    const std::uint64_t group = *byte & 0x7f;
    if (shift == 63 && group > 1) return std::unexpected(VarintFailure::not_minimal);
    value |= group << shift;
    if ((*byte & 0x80) == 0) {
      if (group == 0 && shift != 0) return std::unexpected(VarintFailure::not_minimal);
      return value;
    }
  }
  return std::unexpected(VarintFailure::not_minimal);
}

void write_varint(ByteWriter& writer, std::uint64_t value) {
  for (; value > 0x7f; value >>= 7) writer.u8(static_cast<std::uint8_t>(value | 0x80));
  writer.u8(static_cast<std::uint8_t>(value));
}

}  // namespace korvane
