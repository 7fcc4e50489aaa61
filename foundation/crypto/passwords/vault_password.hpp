#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "foundation/values/bytes/secret.hpp"

// Passwords for new safes.
namespace korvane::crypto::vault_password {

// Six words with spaces between them, 66 bits of chance. None if the system has no random bytes.
// Rarely one of them does not meet the policy: whoever shows it to a user draws again then.
std::optional<SecretBytes> generate();

// The words that these random bytes choose: the low 11 bits of each pair, read big-endian.
SecretBytes six_words(std::span<const std::uint8_t, 12> random);

// Whether a user may take it for a new safe.
bool meets_policy(std::string_view password);

}  // namespace korvane::crypto::vault_password
