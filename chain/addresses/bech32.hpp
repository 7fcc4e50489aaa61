#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/values/bytes/bytes.hpp"

namespace korvane::addresses {

// A text with a checksum that finds every damage to up to four letters (BIP 173 and 350): a prefix
// that names the network, a "1", a version from 0 to 16 and 2 to 40 bytes.
struct Bech32 {
  std::string prefix;  // lower case
  std::uint8_t version = 0;
  Bytes program;

  // All letters in upper case are the same text; a mixture is none.
  static std::optional<Bech32> decode(std::string_view text);
  std::string encode() const;
};

}  // namespace korvane::addresses
