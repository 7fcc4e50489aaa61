#include "chain/proofs/proving/native_verifier.hpp"

#include "chain/proofs/settlement/settlement_statement.hpp"

namespace korvane::proofs {
namespace {

std::unexpected<VerificationFailure> unprepared(std::string message, NotCheckedReason kind) {
  return std::unexpected<VerificationFailure>(NotChecked{std::move(message), kind});
}

}  // namespace

Result<NativeVerifier> NativeVerifier::create(WorkerPool& pool) {
  constexpr std::string_view WRONG_DIMENSIONS =
      "native AIR differs from frozen verification key dimensions";
  auto transaction_key = KORVANE_TRY(load_unsalted_key(TRANSACTION_IN_FORCE));
  auto settlement_key = KORVANE_TRY(load_unsalted_key(SETTLEMENT_IN_FORCE));
  auto transaction = KORVANE_TRY(UnsaltedRelation::create(
      TRANSACTION_IN_FORCE, std::move(transaction_key), WRONG_DIMENSIONS, pool));
  auto settlement = KORVANE_TRY(UnsaltedRelation::create(
      SETTLEMENT_IN_FORCE, std::move(settlement_key), WRONG_DIMENSIONS, pool));
  auto issuance = KORVANE_TRY(IssuanceVerifier::create(pool));
  return NativeVerifier(std::move(transaction), std::move(settlement), std::move(issuance), pool);
}

Result<NativeVerifier> NativeVerifier::for_genesis(const ProofGenesis& genesis, WorkerPool& pool) {
  NativeVerifier verifier = KORVANE_TRY(create(pool));
  auto network = KORVANE_TRY(network_proofs::Verifier::create(genesis, pool));
  verifier.network_.emplace(std::move(network));
  return verifier;
}

bool NativeVerifier::authenticates(const ProofGenesis& genesis) const {
  return network_ && network_->authenticates(genesis);
}

VerificationResult NativeVerifier::do_verify_transaction(const TransactionProof& proof) const {
  if (network_) return network_->verify_transaction(proof);
  if (proof.context.version != FORMAT_VERSION || !proof.context.snapshot) {
    return unprepared("native transaction requires a locally selected canonical snapshot",
                      NotCheckedReason::context);
  }
  const auto canonical = PublicTransaction::decode(proof.transaction.encode());
  if (!canonical) {
    return unprepared("public transaction: " + std::string(text(canonical.error())),
                      NotCheckedReason::structure);
  }
  return transaction_.verify(proof.proof,
                             canonical->statement(proof.context, proof.fee, proof.root));
}

VerificationResult NativeVerifier::do_verify_settlement(const SettlementProof& proof) const {
  if (network_) return network_->verify_settlement(proof);
  if (proof.fees.size() != SETTLEMENT_CAPACITY) {
    return unprepared("native settlement requires exactly 576 locally derived fee commitments",
                      NotCheckedReason::context);
  }
  const auto statement = make_settlement_statement(proof.fees, proof.plan, proof.network,
                                                   proof.transaction_list_digest, proof.rewards);
  if (!statement) return unprepared(statement.error().text, NotCheckedReason::context);
  return settlement_.verify(proof.proof, *statement);
}

VerificationResult NativeVerifier::do_verify_issuance(const IssuanceDeclaration& declaration,
                                                      ByteView proof) const {
  if (network_) return network_->verify_issuance(declaration, proof);
  return issuance_.verify(declaration, proof);
}

}  // namespace korvane::proofs
