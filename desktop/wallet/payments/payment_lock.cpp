#include "desktop/wallet/payments/payment_lock.hpp"

#include "desktop/wallet/payments/journal_trouble.hpp"

namespace korvane::wallet {

WordResult<PaymentLock> PaymentLock::acquire(const WalletFolder& folder) {
  auto lock = system::LockFile::try_lock(folder.directory(), folder.file_name("payment-lock"),
                                         system::ANY_FILE);
  if (lock) return PaymentLock(*std::move(lock));
  if (lock.error().step == system::FileStep::lock) return std::unexpected("payment_pending");
  return std::unexpected(journal_trouble(folder, file_error(lock.error())));
}

}  // namespace korvane::wallet
