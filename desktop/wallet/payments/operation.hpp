#pragma once

#include "desktop/wallet/payments/batch_store.hpp"
#include "desktop/wallet/payments/journal.hpp"
#include "desktop/wallet/payments/journal_trouble.hpp"
#include "desktop/wallet/payments/payment_lock.hpp"
#include "desktop/wallet/payments/proving.hpp"
#include "desktop/wallet/scan/in_background.hpp"
#include "desktop/wallet/services/submission.hpp"

namespace korvane::wallet {

// What payments are made with, beside the wallet.
struct PaymentMeans {
  const Clock& clock;
  MakeProver make_prover;
};

// One operation on a wallet's payments: what it has written down about them, and the way to the
// network. Nobody else has one for the same wallet meanwhile.
class PaymentOperation {
 public:
  // `wallet` and `means` outlive it.
  static WordResult<std::unique_ptr<PaymentOperation>> begin(const OpenWallet& wallet,
                                                             const PaymentMeans& means);
  PaymentOperation(const PaymentOperation&) = delete;
  PaymentOperation& operator=(const PaymentOperation&) = delete;

  const OpenWallet& wallet;
  const SealedRecords records;

  // What is written down. Without either of them nobody knows which coins are spoken for, and
  // nothing may be paid.
  Result<Journal> journal;
  Result<BatchStore> batches;
  WordResult<> require_records() const;
  // "payment_journal" in place of an error, which goes into the log.
  template <class T>
  WordResult<T> or_journal_trouble(Result<T> result) const {
    return wallet::or_journal_trouble(records.folder(), std::move(result));
  }

  // The newest view of the chain, in which all payments were looked for.
  ServiceResult<ChainView> scan();
  WordResult<ChainView> scan_to_pay();

  // Whether something may be paid now, with the journal brought up to date.
  WordResult<> prepare(const ChainView& view);

  // As the records say it: the transactions of batches that can never come into the chain any more.
  Result<std::set<Id>> final_absences(const ChainView& view) const;
  // Those that no block of this chain can take, as long as no branch changes.
  std::set<Id> displaced(const ChainView& view) const;
  std::size_t in_flight(const ChainView& view) const;  // all others that are in no block
  wallet_engine::HeldCoins batch_coins() const;

  // The prover takes a while, so it is made as soon as somebody may need it.
  void expect_proofs();
  Result<wallet_engine::PaymentProofs> proofs();

  enum class Reach : std::uint8_t {
    one_service,   // the first one that takes it
    all_services,  // one that has taken it before may have lost it
  };
  // Whether a service has said that it takes the payment. Asks before each whether the wallet is
  // still open. With `silence` somebody waits: services that all say nothing may take so long
  // together, and a slow line no longer than one service may.
  bool submit(const ChainView& view, const std::string& statement_id, ByteView packet, Reach reach,
              std::chrono::milliseconds silence = {});

  std::optional<std::uint64_t> now() const;  // in seconds; none before 1970

 private:
  PaymentOperation(const OpenWallet& opened, const PaymentMeans& means, SealedRecords own,
                   PaymentLock lock);

  const PaymentMeans& means_;
  PaymentLock lock_;
  WorkerPool pool_;
  std::optional<InBackground<Result<PaymentProver>>> coming_prover_;
  std::optional<PaymentProver> prover_;
  // Services that have let a payment wait for its answer in vain. The next ones do not ask them.
  std::set<std::string> silent_;
};

// Only with the payment lock. The records and the wallet's keychain outlive them.
Result<BatchStore> open_batches(const OpenWallet& wallet, const SealedRecords& records);

// Why no coins pay an amount.
Word word_of(wallet_engine::PlanError error);

// Whether a packet is a payment of this name that the next block can take.
bool is_payment(const ChainView& view, const std::string& statement_id, ByteView packet,
                const proofs::BlockVerifier& verifier);

}  // namespace korvane::wallet
