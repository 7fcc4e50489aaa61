#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/user_messages/local_messages.hpp"

namespace korvane::application {

// The two commands for notices. `messages` lives as long as the table.
void add_message_commands(CommandTable& table, const user_messages::LocalMessages& messages);

}  // namespace korvane::application
