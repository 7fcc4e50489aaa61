#pragma once

#include "desktop/wallet/records/payment_journal.hpp"
#include "desktop/wallet/scan/chain_view.hpp"
#include "desktop/wallet_engine/payments/duv_payment.hpp"

namespace korvane::wallet {

// The highest block that no change of branch replaces: the checkpoint, or where nobody declares
// blocks final, the one that lies as deep as such changes go. Nothing: nobody can tell.
std::optional<wallet_engine::VerifiedCheckpoint> settled_block(const ChainView& view);

// The payments in one transaction that a wallet has made, in their order. Whoever has this has the
// payment lock.
class Journal {
 public:
  static Result<Journal> load(const SealedRecords& records);

  std::vector<JournalEntry> entries;

  Result<> save(const SealedRecords& records);
  std::size_t pending() const;

  // What the chain says of each payment. `unknown_inputs` is held back by one that doesn't say
  // which coins it spends.
  Result<> settle(const ChainView& view, U128 unknown_inputs);

  // The coins that pending payments and these others hold. Nothing: one of them doesn't say which.
  Result<std::optional<wallet_engine::HeldCoins>> held_coins(
      const wallet_engine::HeldCoins& batches) const;

 private:
  bool replaces_ = false;  // whether there was something in the file
};

}  // namespace korvane::wallet
