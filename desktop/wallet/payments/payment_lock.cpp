#include "desktop/wallet/payments/payment_lock.hpp"

#include "desktop/wallet/payments/journal_trouble.hpp"

namespace korvane::wallet {

WordResult<PaymentLock> PaymentLock::acquire(const WalletFolder& folder) {
  constexpr std::string_view NAME = "payment-lock";
  auto lock =
      system::LockFile::try_lock(folder.directory(), folder.file_name(NAME), system::ANY_FILE);
  if (lock) return PaymentLock(*std::move(lock));
  if (lock.error().step == system::FileStep::lock) return std::unexpected("payment_pending");
  return std::unexpected(journal_trouble(folder, folder.error_of(NAME, lock.error())));
}

}  // namespace korvane::wallet
