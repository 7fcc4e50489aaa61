#pragma once

#include "desktop/wallet/scan/chain_scan.hpp"
#include "desktop/wallet/scan/finality.hpp"

namespace korvane::wallet {

// What an operation knows of the chain. Everything it decides follows from this one view.
struct ChainView {
  wallet_engine::LightState state;
  TransactionIndex index;
  Finality finality;
  WalletService service;                     // that has supplied it
  std::vector<std::string> failed_services;  // that have answered, but nothing that holds
  bool persisted = false;                    // later operations go on from here

  VerifiedHead head() const { return {state.height(), state.chain().tip.id}; }
};

// Asks all services of the network for their newest block, and goes through the highest chain that
// holds what is final. One service that tells the truth is enough.
ServiceResult<ChainView> scan_services(const ScanTools& tools,
                                       const std::filesystem::path& data_directory);

}  // namespace korvane::wallet
