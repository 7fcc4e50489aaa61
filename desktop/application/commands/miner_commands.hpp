#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/miner_control/control/miner.hpp"
#include "desktop/platform/dialogs.hpp"

namespace korvane::application {

// The commands of the mining view. They refuse with bare texts. What they are given lives as long
// as the table.
void add_miner_commands(CommandTable& table, miner::Miner& miner, platform::Dialogs& dialogs);

}  // namespace korvane::application
