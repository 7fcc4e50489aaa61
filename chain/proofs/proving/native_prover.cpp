#include "chain/proofs/proving/native_prover.hpp"

#include <algorithm>

#include "chain/proofs/settlement/settlement_air.hpp"
#include "chain/proofs/settlement/settlement_statement.hpp"
#include "chain/proofs/transaction/transaction_air.hpp"

namespace korvane::proofs {

Result<NativeProver> NativeProver::create(WorkerPool& pool) {
  NativeProver prover(KORVANE_TRY(NativeVerifier::create(pool)), pool);
  auto transaction = KORVANE_TRY(prover.verifier_.transaction_.set_up(pool));
  auto settlement = KORVANE_TRY(prover.verifier_.settlement_.set_up(pool));
  prover.unsalted_ = UnsaltedKeys{std::move(transaction), std::move(settlement)};
  return prover;
}

Result<NativeProver> NativeProver::for_genesis(const ProofGenesis& genesis, WorkerPool& pool) {
  auto network = KORVANE_TRY(network_proofs::Prover::create(genesis, pool));
  NativeProver prover(KORVANE_TRY(NativeVerifier::create(pool)), pool);
  prover.network_.emplace(std::move(network));
  return prover;
}

Result<Bytes> NativeProver::prove_transaction(TransactionWitness&& witness,
                                              const PublicTransaction& transaction,
                                              const ProofContext& context) const {
  if (network_) return network_->prove_transaction(std::move(witness), transaction, context);
  if (context.version != FORMAT_VERSION || !context.snapshot) {
    return fail("native transaction requires a locally selected canonical snapshot");
  }
  const auto bound = transaction.bind_witness(witness, context);
  if (!bound) return fail("transaction witness binding: " + std::string(text(bound.error())));
  const Digest root = witness.anchors_root();
  const std::uint64_t height = context.snapshot->height;
  KORVANE_TRY(witness.check_with_height(root, height));
  const Digest fee = Hasher::fee_commitment(witness.slot.fee, witness.slot.fee_blind);
  if (!unsalted_) return fail("legacy transaction prover unavailable");
  const TransactionAir air(TRANSACTION_IN_FORCE.params.hiding_min_height());
  const stark::Instance instance = air.generate_at_snapshot(witness, height);
  if (!std::ranges::equal(instance.public_values, transaction.statement(context, fee, root))) {
    return fail("native prover statement reconstruction mismatch");
  }
  Bytes proof = KORVANE_TRY(verifier_.transaction_.prove(instance, unsalted_->transaction, pool_));
  const VerificationResult verified =
      verifier_.do_verify_transaction({transaction, context, fee, root, proof});
  if (!verified) return fail(text(verified.error()));
  return proof;
}

Result<Bytes> NativeProver::prove_settlement(const SettlementWitness& witness) const {
  if (network_) return network_->prove_settlement(witness);
  if (witness.capacity() != SETTLEMENT_CAPACITY) {
    return fail("native settlement witness capacity must be 576");
  }
  if (!witness.check()) return fail("invalid local settlement witness");
  if (!unsalted_) return fail("legacy settlement prover unavailable");
  const SettlementAir air(SETTLEMENT_CAPACITY, SETTLEMENT_IN_FORCE.params.hiding_min_height());
  const stark::Instance instance = air.generate_trace(witness);
  KORVANE_TRY(check_settlement_statement(SETTLEMENT_CAPACITY, instance.public_values));
  Bytes proof = KORVANE_TRY(verifier_.settlement_.prove(instance, unsalted_->settlement, pool_));
  const VerificationResult verified = verifier_.do_verify_settlement(
      network_proofs::SettlementCommitments(witness).of(witness, proof));
  if (!verified) return fail(text(verified.error()));
  return proof;
}

}  // namespace korvane::proofs
