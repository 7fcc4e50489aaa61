#include "desktop/prompts/secret_prompts.hpp"

#include "foundation/values/errors/result.hpp"

namespace korvane::prompts {

using platform::PanelEnd;
using platform::PanelTexts;

TypedSecret ask_secret(const Screen& screen, const SecretQuestion& question,
                       const StillCurrent& still_current) {
  platform::PanelContent content{.title = question.title, .fields = {question.field}};
  if (question.confirm) content.fields.emplace_back("Confirm password");
  auto answer = KORVANE_TRY(show(screen, std::move(content), [&](const PanelTexts&, bool) {
    return platform::PanelState{.obsolete = still_current && !still_current()};
  }));
  if (answer.end != PanelEnd::accepted) return std::nullopt;
  PanelTexts& texts = answer.texts;
  if (texts[0].empty()) return std::unexpected(CommandError{"EMPTY_PASSWORD", "Enter a password."});
  if (question.confirm && texts[0] != texts[1]) {
    return std::unexpected(CommandError{"PASSWORD_MISMATCH", "Passwords do not match."});
  }
  return std::move(texts[0]);
}

TypedSecret ask_vault_password(const Screen& screen) {
  return ask_secret(screen, {"Enter vault password", "Password"});
}

TypedSecret ask_device_password(const Screen& screen) {
  return ask_secret(screen, {"Unlock approval device storage", "Password"});
}

TypedSecret ask_new_device_password(const Screen& screen) {
  return ask_secret(screen, {"Set a separate approval device storage password", "Password", true});
}

TypedSecret ask_wallet_password(const Screen& screen, const StillCurrent& still_current) {
  return ask_secret(screen, {"Unlock wallet", "Wallet password"}, still_current);
}

}  // namespace korvane::prompts
