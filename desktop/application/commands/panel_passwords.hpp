#pragma once

#include "desktop/application/commands/vault_passwords.hpp"
#include "desktop/prompts/new_password.hpp"
#include "desktop/prompts/secret_prompts.hpp"

namespace korvane::application {

class PanelPasswords final : public VaultPasswords {
 public:
  explicit PanelPasswords(const prompts::Screen& screen) : screen_(screen) {}

  CommandResult<std::optional<SecretBytes>> ask() override {
    return prompts::ask_vault_password(screen_);
  }
  CommandResult<std::optional<SecretBytes>> ask_new(const std::string& title) override {
    return prompts::ask_new_vault_password(screen_, title);
  }

 private:
  prompts::Screen screen_;
};

}  // namespace korvane::application
