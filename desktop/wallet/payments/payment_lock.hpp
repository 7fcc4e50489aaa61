#pragma once

#include "desktop/wallet/payments/engine.hpp"
#include "desktop/wallet/records/wallet_folder.hpp"
#include "foundation/system/files/lock_file.hpp"

namespace korvane::wallet {

// Whoever reads or changes what a wallet has written down about its payments has this, from before
// the first reading to the end, questions to the user included. It is released with the object, and
// by the end of the process.
class PaymentLock {
 public:
  // Never waits: "payment_pending" if somebody has it.
  static WordResult<PaymentLock> acquire(const WalletFolder& folder);

 private:
  explicit PaymentLock(system::LockFile lock) : lock_(std::move(lock)) {}

  system::LockFile lock_;
};

}  // namespace korvane::wallet
