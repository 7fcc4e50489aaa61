#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/application/start/steps.hpp"
#include "desktop/wallet/session/worker.hpp"

namespace korvane::application {

// The commands that open and lock the wallet and show what it has, and what the wallet does at the
// turns of the application. `wallet` lives as long as the table.
void add_wallet_commands(CommandTable& table, Steps& steps, wallet::Worker& wallet);

}  // namespace korvane::application
