#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

#include "foundation/values/errors/result.hpp"

namespace korvane::identity {

enum class IdentityError : std::uint8_t {
  storage,     // directory or file cannot be opened, read or written as required
  malformed,   // length, magic, version, checksum, or a value that must not be zero
  binding,     // the record belongs to another network
  signature,   // a signature is invalid
  wrong_peer,  // the record belongs to another node
  entropy,     // the system gave no random bytes
};

std::string_view text(IdentityError error);

template <class T = void>
using IdentityResult = std::expected<T, IdentityError>;

[[nodiscard]] inline std::unexpected<IdentityError> refuse(IdentityError error) {
  return std::unexpected(error);
}

}  // namespace korvane::identity
