#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

#include "foundation/values/errors/result.hpp"

namespace korvane::identity {

enum class IdentityError : std::uint8_t {
  Storage,    // directory or file cannot be opened, read or written as required
  Malformed,  // length, magic, version, checksum, or a value that must not be zero
  Binding,    // of another network
  Signature,  // does not verify
  WrongPeer,  // belongs to another fingerprint
  Entropy,    // the system gave no random bytes
};

std::string_view text(IdentityError error);

template <class T = void>
using IdentityResult = std::expected<T, IdentityError>;

[[nodiscard]] inline std::unexpected<IdentityError> refuse(IdentityError error) {
  return std::unexpected(error);
}

}  // namespace korvane::identity
