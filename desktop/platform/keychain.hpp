#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/values/bytes/secret.hpp"

namespace korvane::platform {

enum class KeychainError : std::uint8_t {
  unavailable,  // there is no keychain, it is locked, or it refuses; nobody was asked
  conflict,     // the stored value is not the expected one
  busy,         // somebody else changes the item
  invalid,      // what is stored has another length, or is not what was written
};

template <class T = void>
using KeychainResult = std::expected<T, KeychainError>;

struct ItemName {
  std::string service;  // the application's identifier and what the item is for
  std::string account;

  auto operator<=>(const ItemName&) const = default;
};

// Small secrets that the user's desktop keeps for him, beside the data directory: an older copy of
// that directory does not bring their older values back. Never asks the user. Any thread may call.
class Keychain {
 public:
  virtual ~Keychain() = default;

  // Nothing: the keychain is open and has no such item.
  virtual KeychainResult<std::optional<SecretBytes>> load(const ItemName& item) = 0;
  // Makes the item, or gives it another value.
  virtual KeychainResult<> store(const ItemName& item, ByteView value) = 0;
};

}  // namespace korvane::platform
