#pragma once

#include "desktop/safes/session/bridge.hpp"

// What all commands of safes have in common.
namespace korvane::application {

std::unexpected<CommandError> refuse(std::string code, std::string message);

// The folder of a new safe is called so, with an ending. INVALID_NAME for what cannot be a name.
CommandResult<> check_safe_name(std::string_view name);

// Whoever waited here while everything was locked must not open a safe afterwards. Refused from the
// moment on in which an update is being installed.
CommandResult<Guarded<safes::SafeAdapter>::Lock> lock_bridge(safes::Bridge& bridge,
                                                             const Cancellation& cancellation);

}  // namespace korvane::application
