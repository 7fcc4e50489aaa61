#pragma once

#include <filesystem>
#include <optional>

#include "desktop/wallet/records/scopes.hpp"
#include "desktop/wallet/services/origins.hpp"
#include "foundation/values/errors/command_error.hpp"

namespace korvane::wallet {

// The network that this installation belongs to, as a wallet needs it.
struct ReleaseChain {
  WalletScope scope;
  Origins origins;
};

// Nothing: no network is installed, and a wallet waits for one. A process makes this once, at its
// start, and hands it on.
using InstalledChain = CommandResult<std::optional<ReleaseChain>>;

// From what `launch_config::load_installed` gave.
InstalledChain release_chain(const Result<std::optional<launch_config::LaunchConfig>>& installed);

// Where the keys of this installation's wallet lie.
CommandResult<CustodyScope> custody_scope(const InstalledChain& chain);

}  // namespace korvane::wallet
