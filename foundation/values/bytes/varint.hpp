#pragma once

#include <cstdint>
#include <expected>

#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane {

// Numbers of the compact record encoding: 7 bits a byte, lowest first, the high bit set on every
// byte but the last; 1 to 10 bytes. A vector is its length in this form, then its elements.
enum class VarintFailure {
  truncated,
  not_minimal,  // a longer form of a smaller number, or more than 64 bits
};

std::expected<std::uint64_t, VarintFailure> read_varint(ByteReader& reader);
void write_varint(ByteWriter& writer, std::uint64_t value);

}  // namespace korvane
