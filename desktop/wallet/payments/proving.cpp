#include "desktop/wallet/payments/proving.hpp"

#include "chain/proofs/proving/native_prover.hpp"

namespace korvane::wallet {

Result<PaymentProver> native_prover(const proofs::ProofGenesis& genesis, WorkerPool& pool) {
  auto prover = KORVANE_TRY(proofs::NativeProver::for_genesis(genesis, pool));
  auto verifier = KORVANE_TRY(proofs::NativeVerifier::for_genesis(genesis, pool));
  return PaymentProver{std::make_unique<proofs::NativeProver>(std::move(prover)),
                       std::make_unique<proofs::NativeVerifier>(std::move(verifier))};
}

}  // namespace korvane::wallet
