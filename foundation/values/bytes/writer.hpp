#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/secret.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane {

inline void append(Bytes& to, ByteView more) { to.insert(to.end(), more.begin(), more.end()); }

// Builds a binary format from front to back. Numbers are little-endian unless the name ends in _be.
template <class Buffer>
class BasicWriter {
 public:
  // Reserves memory for `expected` bytes; more may be written.
  explicit BasicWriter(std::size_t expected = 0) { buffer_.reserve(expected); }

  BasicWriter& u8(std::uint8_t value) { return number(value); }
  BasicWriter& u16(std::uint16_t value) { return number(value); }
  BasicWriter& u32(std::uint32_t value) { return number(value); }
  BasicWriter& u64(std::uint64_t value) { return number(value); }
  BasicWriter& u128(U128 value) {
    return u64(static_cast<std::uint64_t>(value)).u64(static_cast<std::uint64_t>(value >> 64));
  }
  BasicWriter& u16_be(std::uint16_t value) { return number(std::byteswap(value)); }
  BasicWriter& u32_be(std::uint32_t value) { return number(std::byteswap(value)); }
  BasicWriter& u64_be(std::uint64_t value) { return number(std::byteswap(value)); }

  BasicWriter& bytes(ByteView more) {
    append(buffer_, more);
    return *this;
  }
  // The letters alone, without length or ending zero.
  BasicWriter& text(std::string_view more) { return bytes(bytes_of(more)); }

  std::size_t size() const { return buffer_.size(); }
  ByteView view() const { return buffer_; }
  Buffer take() && { return std::move(buffer_); }

 private:
  template <class Number>
  BasicWriter& number(Number value) {
    std::uint8_t raw[sizeof value];
    store_le(raw, value);
    return bytes(raw);
  }

  Buffer buffer_;
};

using ByteWriter = BasicWriter<Bytes>;
// A writer for records with keys or passwords. It wipes each buffer that it outgrows.
using SecretWriter = BasicWriter<SecretBytes>;

}  // namespace korvane
