#pragma once

#include "desktop/prompts/prompt.hpp"

// Secrets that exist already, and others that only have to be typed twice. They are taken as they
// were typed, and have no time limit.
namespace korvane::prompts {

struct SecretQuestion {
  std::string title;
  std::string field;
  bool confirm = false;  // has to be typed twice
};
Typed ask_secret(const Screen& screen, const SecretQuestion& question,
                 const StillCurrent& still_current = {});

Typed ask_vault_password(const Screen& screen);
// Of the approval device that runs on this computer.
Typed ask_device_password(const Screen& screen);
Typed ask_new_device_password(const Screen& screen);
Typed ask_wallet_password(const Screen& screen, const StillCurrent& still_current);

}  // namespace korvane::prompts
