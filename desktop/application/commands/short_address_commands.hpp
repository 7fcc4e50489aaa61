#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/wallet/short_addresses/short_directory.hpp"

namespace korvane::application {

// The commands that look a short address up, register one, and ask how far it is known. `directory`
// lives as long as the table.
void add_short_address_commands(CommandTable& table, wallet::ShortDirectory& directory);

}  // namespace korvane::application
