#pragma once

#include <optional>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::crypto {

// Argon2id with 64 MiB, 3 passes and one lane, which wipes its memory. The password counts byte by
// byte: for one that somebody types on several machines see `stretch`. None if the salt is shorter
// than 8 bytes or memory runs out.
std::optional<SecretArray<32>> argon2id(ByteView password, ByteView salt);

}  // namespace korvane::crypto
