#include "foundation/values/bytes/utf8.hpp"

#include <bit>
#include <cstddef>
#include <cstdint>

namespace korvane {

std::optional<char32_t> take_character(std::string_view& text) {
  if (text.empty()) return std::nullopt;
  const auto byte = [&](std::size_t i) { return static_cast<std::uint8_t>(text[i]); };
  if (byte(0) < 0x80) {
    const char32_t letter = byte(0);
    text.remove_prefix(1);
    return letter;
  }
  // The number of leading ones in the first byte is the number of bytes.
  const auto length = static_cast<std::size_t>(std::countl_one(byte(0)));
  if (length < 2 || length > 4 || text.size() < length) return std::nullopt;
  char32_t character = byte(0) & (0x7fu >> length);
  for (std::size_t i = 1; i < length; ++i) {
    if ((byte(i) & 0xc0) != 0x80) return std::nullopt;
    character = character << 6 | (byte(i) & 0x3fu);
  }
  constexpr char32_t LEAST[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool surrogate = character >= 0xd800 && character < 0xe000;
  if (character < LEAST[length] || surrogate || character > 0x10ffff) return std::nullopt;
  text.remove_prefix(length);
  return character;
}

bool is_utf8(ByteView bytes) {
  std::string_view text = text_of(bytes);
  while (take_character(text)) {
  }
  return text.empty();
}

bool is_white_space(char32_t character) {
  switch (character) {
    case 0x20:
    case 0x85:
    case 0xa0:
    case 0x1680:
    case 0x2028:
    case 0x2029:
    case 0x202f:
    case 0x205f:
    case 0x3000:
      return true;
    default:
      return (character >= 0x09 && character <= 0x0d) ||
             (character >= 0x2000 && character <= 0x200a);
  }
}

}  // namespace korvane
