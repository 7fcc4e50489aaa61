#include "node/runtime/service/verifier.hpp"

#include "chain/proofs/proving/native_prover.hpp"

namespace korvane::runtime {

ProofSystem native_proofs() {
  return {.make_verifier = [](const proofs::ProofGenesis& genesis, WorkerPool& pool)
              -> Result<std::shared_ptr<const proofs::BlockVerifier>> {
            auto verifier = KORVANE_TRY(proofs::NativeVerifier::for_genesis(genesis, pool));
            return std::make_shared<proofs::NativeVerifier>(std::move(verifier));
          },
          .make_prover = [](const proofs::ProofGenesis& genesis,
                            WorkerPool& pool) -> Result<std::unique_ptr<proofs::BlockProver>> {
            auto prover = KORVANE_TRY(proofs::NativeProver::for_genesis(genesis, pool));
            return std::make_unique<proofs::NativeProver>(std::move(prover));
          }};
}

}  // namespace korvane::runtime
