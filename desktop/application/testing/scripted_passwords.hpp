#pragma once

#include <functional>
#include <utility>

#include "desktop/application/commands/vault_passwords.hpp"

namespace korvane::application {

// Types passwords in place of the user. The title is that of the panel; nothing cancels.
class ScriptedPasswords : public VaultPasswords {
 public:
  using Answer = std::optional<std::string>;

  explicit ScriptedPasswords(std::function<Answer(const std::string& title)> answer)
      : answer_(std::move(answer)) {}

  CommandResult<std::optional<SecretBytes>> ask() override { return type("Enter vault password"); }
  CommandResult<std::optional<SecretBytes>> ask_new(const std::string& title) override {
    return type(title);
  }

 private:
  std::optional<SecretBytes> type(const std::string& title) const {
    const Answer answer = answer_(title);
    if (!answer) return std::nullopt;
    return SecretBytes(bytes_of(*answer));
  }

  std::function<Answer(const std::string&)> answer_;
};

}  // namespace korvane::application
