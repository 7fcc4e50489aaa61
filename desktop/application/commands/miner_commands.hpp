#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/miner_control/control/miner.hpp"
#include "desktop/platform/dialogs.hpp"

namespace korvane::application {

// Adds the commands of the mining view. Errors are bare texts, unless the page shows them. `miner`
// and `dialogs` must outlive the table.
void add_miner_commands(CommandTable& table, miner::Miner& miner, platform::Dialogs& dialogs);

}  // namespace korvane::application
