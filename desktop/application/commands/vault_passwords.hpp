#pragma once

#include <optional>
#include <string>

#include "foundation/values/bytes/secret.hpp"
#include "foundation/values/errors/command_error.hpp"

namespace korvane::application {

// Asks the user for the passwords of safes, in panels that the web interface does not see. They
// answer nothing when he cancels.
class VaultPasswords {
 public:
  virtual ~VaultPasswords() = default;

  // Of a safe that exists.
  virtual CommandResult<std::optional<SecretBytes>> ask() = 0;
  // One that was checked and typed twice.
  virtual CommandResult<std::optional<SecretBytes>> ask_new(const std::string& title) = 0;
};

}  // namespace korvane::application
