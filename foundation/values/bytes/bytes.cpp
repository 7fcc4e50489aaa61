#include "foundation/values/bytes/bytes.hpp"

namespace korvane {

namespace {

// 0 to 15, or 16 for a letter that is not a lower-case hex digit.
unsigned hex_digit(char letter) {
  if (letter >= '0' && letter <= '9') return static_cast<unsigned>(letter - '0');
  if (letter >= 'a' && letter <= 'f') return static_cast<unsigned>(letter - 'a') + 10;
  return 16;
}

}  // namespace

std::string to_hex(ByteView bytes) {
  constexpr std::string_view DIGITS = "0123456789abcdef";
  std::string text;
  text.reserve(bytes.size() * 2);
  for (const std::uint8_t byte : bytes) {
    text += DIGITS[byte >> 4];
    text += DIGITS[byte & 15];
  }
  return text;
}

bool hex_into(std::string_view text, std::span<std::uint8_t> out) {
  if (text.size() / 2 != out.size() || text.size() % 2 != 0) return false;
  for (std::size_t i = 0; i < out.size(); ++i) {
    const unsigned high = hex_digit(text[2 * i]);
    const unsigned low = hex_digit(text[2 * i + 1]);
    if (high > 15 || low > 15) return false;
    out[i] = static_cast<std::uint8_t>(high << 4 | low);
  }
  return true;
}

std::optional<Bytes> bytes_from_hex(std::string_view text) {
  Bytes result(text.size() / 2);
  if (!hex_into(text, result)) return std::nullopt;
  return result;
}

}  // namespace korvane
