#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

#include "foundation/values/bytes/bytes.hpp"
#include "foundation/values/errors/command_error.hpp"

namespace korvane::wallet {

// The network that a wallet lives on.
struct WalletScope {
  Id network;
  Id genesis;
  std::optional<std::uint64_t> isolated;  // only for a network of tests

  // Both identities as hex texts.
  static CommandResult<WalletScope> from_pins(std::string_view network, std::string_view genesis,
                                              std::optional<std::uint64_t> isolated = {});

  // As addresses have it: 0 for the main network, 1 for one of tests.
  std::uint8_t network_class() const { return isolated ? 1 : 0; }
  // Where endpoint, caches and public chain of this network lie. `development` is an absolute path
  // that takes the place of the data directory on a network of tests.
  std::filesystem::path directory(const std::filesystem::path& data_directory,
                                  const std::filesystem::path& development = {}) const;

  bool operator==(const WalletScope&) const = default;
};

inline constexpr std::string_view WALLET_ENDING = ".pmnvlt";
// A recovery keeps the wallet before, and what belongs to it, in files whose names begin so.
inline constexpr std::string_view KEPT_WALLET = "wallet-before-recovery-";

// Where a wallet's keys lie. `services/release_chain.hpp` says which scope an installation has.
struct CustodyScope {
  Id id;
  std::optional<WalletScope> network;  // none: this installation belongs to no network yet

  static CustodyScope of(const WalletScope& network) { return {network.network, network}; }
  static CustodyScope network_pending();

  // DATA/public-wallets/ID/wallet.pmnvlt
  std::filesystem::path custody_file(const std::filesystem::path& data_directory) const;

  bool operator==(const CustodyScope&) const = default;
};

}  // namespace korvane::wallet
