#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/updates/updater.hpp"

namespace korvane::application {

// Adds the commands for updates. Their errors have no code, only a word or a sentence. `page_shown`
// is called whenever the main view has appeared.
void add_update_commands(CommandTable& table, updates::DesktopUpdater& updater,
                         std::function<void()> page_shown);

}  // namespace korvane::application
