#pragma once

#include <optional>
#include <string_view>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::crypto {

// A secret as words that people write down (BIP-39), with spaces between them: 24 words for 32
// bytes. 16, 20, 24 or 28 bytes have fewer. Each word stands for 11 bits; the last ones are a
// checksum.
SecretBytes recovery_words(ByteView secret);

// Whether it is in the list.
bool is_recovery_word(std::string_view text);

// None if a word is not in the list, their number is none of these, or the checksum differs.
std::optional<SecretBytes> secret_of_words(std::string_view words);

}  // namespace korvane::crypto
