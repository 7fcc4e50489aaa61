#pragma once

#include "desktop/application/commands/safe_commands.hpp"
#include "desktop/application/owner/owner_state.hpp"

namespace korvane::application {

struct ControlledServices {
  SafeServices safes;
  OwnerState& owner;
  const Clock& clock;
};

// The two commands that make and manage safes which need an approval device. From then on, those
// that open safes open such ones too.
void add_controlled_commands(CommandTable& table, const ControlledServices& services);

}  // namespace korvane::application
