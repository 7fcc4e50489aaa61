#pragma once

#include <cstdint>
#include <optional>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::crypto {

struct Argon2Cost {
  std::uint32_t kibibytes = 65536;
  std::uint32_t passes = 3;
};

// Argon2id with one lane. It wipes its memory. The password is hashed as it is, without
// normalisation: for passwords that users type, see `stretch`. Empty if the salt is shorter than 8
// bytes or memory runs out.
std::optional<SecretArray<32>> argon2id(ByteView password, ByteView salt, Argon2Cost cost = {});

}  // namespace korvane::crypto
