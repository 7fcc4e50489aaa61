#pragma once

#include "desktop/wallet/records/sealed_records.hpp"
#include "desktop/wallet/records/verified_head.hpp"
#include "desktop/wallet_engine/light_client/light_state.hpp"

namespace korvane::wallet {

struct Finality {
  std::optional<wallet_engine::VerifiedCheckpoint> checkpoint;
  // What is final cannot be told: services, records and this chain contradict each other. Nobody
  // may pay then.
  bool paused = false;
};

// What is final on this chain: the higher one of what this wallet has known before and what the
// services have shown. The wallet remembers it. `attested` is the same as the keychain has it, and
// `seen` the highest head before this one: both help if the wallet's own record is damaged.
Result<Finality> settle_finality(
    const SealedRecords& records, const wallet_engine::LightState& state,
    const std::optional<wallet_engine::VerifiedCheckpoint>& shown,
    const std::optional<FixedBytes<wallet_engine::VerifiedCheckpoint::BYTES>>& attested,
    const std::optional<VerifiedHead>& seen);

}  // namespace korvane::wallet
