#pragma once

#include <optional>

#include "chain/proofs/proving/native_verifier.hpp"

namespace korvane::proofs {

// The prover of this program. The pool must outlive it.
class NativeProver final : public BlockProver {
 public:
  // Of proofs without salts, which belong to no network.
  static Result<NativeProver> create(WorkerPool& pool);
  // What the first proof of each kind needs is made then, and shared by the whole process.
  static Result<NativeProver> for_genesis(const ProofGenesis& genesis, WorkerPool& pool);

  Result<Bytes> transaction(AccWitness&& witness, const PublicTransaction& transaction,
                            const ProofContext& context) const override;
  Result<Bytes> settlement(const FixedSettlementWitness& witness) const override;

 private:
  struct Frozen {
    stark::ProvingKey transaction, settlement;
  };
  NativeProver(NativeVerifier verifier, WorkerPool& pool)
      : verifier_(std::move(verifier)), pool_(pool) {}

  std::optional<hiding::Prover> hiding_;  // takes every call if it is there
  std::optional<Frozen> frozen_;
  NativeVerifier verifier_;  // without a network; checks what is proved without salts
  WorkerPool& pool_;
};

}  // namespace korvane::proofs
