#pragma once

#include <string_view>

#include "desktop/prompts/prompt.hpp"

// New passwords, judged while they are typed.
namespace korvane::prompts {

// For a safe. The user can have six words drawn for him, which he then has to type.
Typed ask_new_vault_password(const Screen& screen, const std::string& title);
Typed ask_new_wallet_password(const Screen& screen, const StillCurrent& still_current);

struct PasswordChecks {
  bool long_enough = false;
  bool not_too_long = false;
  bool basics = false;  // neither common nor repetitive nor sequential
  bool matches = false;
  bool format_ok = false;  // a safe can take it
  bool strong = false;

  bool all() const {
    return long_enough && not_too_long && basics && matches && format_ok && strong;
  }
};
PasswordChecks check_password(std::string_view entry, std::string_view expected, bool for_vault);

}  // namespace korvane::prompts
