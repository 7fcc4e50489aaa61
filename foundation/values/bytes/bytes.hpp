#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace korvane {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

template <std::size_t N>
struct FixedBytes {
  std::array<std::uint8_t, N> bytes{};

  static constexpr std::size_t size() { return N; }
  const std::uint8_t* data() const { return bytes.data(); }
  std::uint8_t* data() { return bytes.data(); }
  auto begin() { return bytes.begin(); }
  auto end() { return bytes.end(); }
  auto begin() const { return bytes.begin(); }
  auto end() const { return bytes.end(); }

  // Compares byte by byte, from the first one on.
  auto operator<=>(const FixedBytes&) const = default;
};

using Id = FixedBytes<32>;  // a hash or other identifier, such as that of a block

// Convert between views of a text and of its bytes, without an ending zero. They copy nothing.
inline ByteView bytes_of(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
inline std::string_view text_of(ByteView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// A view of variable length must hold exactly N bytes: the caller checks this before.
template <std::size_t N>
FixedBytes<N> fixed_bytes(std::span<const std::uint8_t, N> bytes) {
  FixedBytes<N> result;
  std::copy(bytes.begin(), bytes.end(), result.bytes.begin());
  return result;
}

inline bool equal(ByteView a, ByteView b) { return std::ranges::equal(a, b); }

// Hex texts have two lower-case digits for each byte. No other form is accepted.
std::string to_hex(ByteView bytes);
bool hex_into(std::string_view text, std::span<std::uint8_t> out);

template <std::size_t N>
std::optional<FixedBytes<N>> from_hex(std::string_view text) {
  FixedBytes<N> result;
  if (!hex_into(text, result.bytes)) return std::nullopt;
  return result;
}

std::optional<Bytes> bytes_from_hex(std::string_view text);

}  // namespace korvane
