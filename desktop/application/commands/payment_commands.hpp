#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/wallet/session/worker.hpp"

namespace korvane::application {

// The commands with which the page pays. `wallet` lives as long as the table.
void add_payment_commands(CommandTable& table, wallet::Worker& wallet);

}  // namespace korvane::application
