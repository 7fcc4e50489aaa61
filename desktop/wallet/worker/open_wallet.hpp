#pragma once

#include "desktop/wallet/worker/operations.hpp"

namespace korvane::wallet {

// What an operation shows of the chain.
enum class View : std::uint8_t {
  saved,   // what an earlier scan has left
  fresh,   // a new scan
  silent,  // the same, and nobody has asked for it
};

// The secret that the application has sent, if it belongs to this network.
WordResult<SessionMaterial> read_material(const WorkerRun& run);
// For the engine. What it is made of outlives it.
OpenWallet on_network(const WorkerRun& run, const SessionMaterial& material);
Reply open_wallet(const WorkerRun& run, const SessionMaterial& material, View view);

}  // namespace korvane::wallet
