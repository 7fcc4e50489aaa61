#include "chain/stark/field/digest.hpp"

#include "foundation/values/bytes/endian.hpp"

namespace korvane::stark {

FixedBytes<Digest::BYTES> Digest::to_bytes() const {
  FixedBytes<BYTES> bytes;
  for (std::size_t i = 0; i < ELEMENTS; ++i) store_le(bytes.data() + 4 * i, elements[i].value());
  return bytes;
}

std::optional<Digest> Digest::from_bytes(std::span<const std::uint8_t, BYTES> bytes) {
  Digest digest;
  for (std::size_t i = 0; i < ELEMENTS; ++i) {
    const auto element = Field::from_canonical(load_le<std::uint32_t>(bytes.data() + 4 * i));
    if (!element) return std::nullopt;
    digest.elements[i] = *element;
  }
  return digest;
}

}  // namespace korvane::stark
