#pragma once

#include <span>
#include <string>

#include "desktop/wallet/testing/paying_wallet.hpp"

// An application with an open wallet, and the workers that it starts, as processes of their own.
// Tests kill them.
namespace korvane::wallet {

inline constexpr std::string_view APPLICATION_ARGUMENT = "--paying-application";

// How it pays: in one transaction, or in as many as it needs.
inline constexpr std::string_view AS_ONE = "as_one", IN_PARTS = "in_parts";

// Writes down where the network is that the wallet belongs to, and what time it is.
void prepare_for_application(const PayingWallet& wallet);

// Pays an amount in one of these ways, prints "sent" or the code of the refusal, and does what a
// silent refresh does.
int run_paying_application(std::span<const std::string> arguments);
int run_paying_worker(std::span<const std::string> arguments);

}  // namespace korvane::wallet
