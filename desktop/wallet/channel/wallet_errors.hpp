#pragma once

#include "foundation/values/errors/command_error.hpp"

// The two that every part of the wallet may answer with.
namespace korvane::wallet {

CommandError wallet_unavailable();  // WALLET_UNAVAILABLE
CommandError wallet_locked();       // WALLET_LOCKED

}  // namespace korvane::wallet
