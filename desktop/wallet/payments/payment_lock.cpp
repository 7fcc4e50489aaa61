#include "desktop/wallet/payments/payment_lock.hpp"

namespace korvane::wallet {

WordResult<PaymentLock> PaymentLock::acquire(const WalletFolder& folder) {
  auto lock = system::LockFile::try_lock(folder.directory(), folder.file_name("payment-lock"),
                                         system::ANY_FILE);
  if (lock) return PaymentLock(*std::move(lock));
  return std::unexpected(lock.error().step == system::FileStep::lock ? "payment_pending"
                                                                     : "payment_journal");
}

}  // namespace korvane::wallet
