#pragma once

#include <optional>

#include "desktop/platform/dialogs.hpp"
#include "desktop/prompts/prompt.hpp"

namespace korvane::application {

// Asks the user for the 32 bytes behind his 24 words. If there is no owner yet he may have new
// words made, and has to show that he wrote them down. Nothing if he cancels.
CommandResult<std::optional<SecretArray<32>>> ask_owner_phrase(const prompts::Screen& screen,
                                                               platform::Dialogs& dialogs,
                                                               bool has_owner);

}  // namespace korvane::application
