#include "foundation/values/bytes/utf8.hpp"

namespace korvane {

bool is_utf8(ByteView bytes) {
  for (std::size_t at = 0; at < bytes.size();) {
    const std::uint8_t first = bytes[at++];
    if (first < 0x80) continue;
    // How many bytes follow, and between which bounds the next one lies.
    unsigned following;
    std::uint8_t low = 0x80, high = 0xbf;
    if (first >= 0xc2 && first <= 0xdf) {
      following = 1;
    } else if (first >= 0xe0 && first <= 0xef) {
      following = 2;
      if (first == 0xe0) low = 0xa0;
      if (first == 0xed) high = 0x9f;
    } else if (first >= 0xf0 && first <= 0xf4) {
      following = 3;
      if (first == 0xf0) low = 0x90;
      if (first == 0xf4) high = 0x8f;
    } else {
      return false;
    }
    for (; following != 0; --following, low = 0x80, high = 0xbf) {
      if (at == bytes.size() || bytes[at] < low || bytes[at] > high) return false;
      ++at;
    }
  }
  return true;
}

}  // namespace korvane
