#pragma once

#include "desktop/application/commands/command_table.hpp"
#include "desktop/application/owner/owner_state.hpp"
#include "desktop/application/owner/releaser_state.hpp"
#include "desktop/application/start/steps.hpp"

namespace korvane::application {

// All of it lives as long as the table.
struct OwnerServices {
  std::optional<platform::Path> data_directory;
  OwnerState& owner;
  ReleaserState& releaser;
};

// The commands for the owner of controlled safes, his recovery alerts, and this computer as an
// approval device; and what locks these.
void add_owner_commands(CommandTable& table, Steps& steps, const OwnerServices& services);

}  // namespace korvane::application
