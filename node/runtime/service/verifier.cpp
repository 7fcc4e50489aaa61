#include "node/runtime/service/verifier.hpp"

#include "chain/proofs/proving/native_verifier.hpp"

namespace korvane::runtime {

Result<std::shared_ptr<const proofs::BlockVerifier>> native_verifier(
    const proofs::ProofGenesis& genesis, WorkerPool& pool) {
  auto verifier = KORVANE_TRY(proofs::NativeVerifier::for_genesis(genesis, pool));
  return std::make_shared<proofs::NativeVerifier>(std::move(verifier));
}

}  // namespace korvane::runtime
