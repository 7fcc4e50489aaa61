#pragma once

#include "chain/ledger/state/sets/nullifier_set.hpp"
#include "chain/proofs/notes/slot_witness.hpp"
#include "desktop/wallet_engine/keys/wallet_keys.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::wallet_engine {

// What all copies of a wallet can tell of one confirmed payment, on whatever computer they lie: it
// follows from the wallet's keys, the payment's id and its terms.
//
// - The note that a recipient gets has a rseed that follows from it. So whoever has the wallet and
//   knows the payment finds its transactions on the chain. To everybody else the rseed is random.
// - So does that of the change: whoever proves a transaction again gets the same coins back, which
//   the next payment may already have been planned with.
// - A transaction with one coin has a second input that spends nothing. Its nullifier follows from
//   the number of the payment's part: of two transactions for the same part the chain takes one.
class PaymentMark {
 public:
  PaymentMark(const WalletKeys& keys, const Id& payment, const proofs::PaymentAddress& recipient,
              U128 amount);

  // `rho` is that of the recipient's note.
  proofs::Digest rseed(const proofs::Digest& rho) const;

  // The input that spends nothing. Once the chain has that of `turn` 0, another transaction for the
  // same part takes 1, and so on.
  proofs::InputWitness filler(std::uint32_t part, std::uint32_t turn) const;
  ledger::Nullifier filler_nullifier(std::uint32_t part, std::uint32_t turn) const;

 private:
  SecretArray<32> secret_;
};

}  // namespace korvane::wallet_engine
