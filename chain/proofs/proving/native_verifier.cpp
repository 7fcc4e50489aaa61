#include "chain/proofs/proving/native_verifier.hpp"

#include "chain/proofs/settlement/settlement_statement.hpp"

namespace korvane::proofs {
namespace {

std::unexpected<NativeVerificationFailure> unprepared(std::string message, NativePreparation kind) {
  return std::unexpected<NativeVerificationFailure>(Preparation{std::move(message), kind});
}

}  // namespace

Result<NativeVerifier> NativeVerifier::create(WorkerPool& pool) {
  constexpr std::string_view WRONG_DIMENSIONS =
      "native AIR differs from frozen verification key dimensions";
  auto transaction_key = KORVANE_TRY(load_frozen_key(TRANSACTION_IN_FORCE));
  auto settlement_key = KORVANE_TRY(load_frozen_key(SETTLEMENT_IN_FORCE));
  auto transaction = KORVANE_TRY(FrozenRelation::create(
      TRANSACTION_IN_FORCE, std::move(transaction_key), WRONG_DIMENSIONS, pool));
  auto settlement = KORVANE_TRY(FrozenRelation::create(
      SETTLEMENT_IN_FORCE, std::move(settlement_key), WRONG_DIMENSIONS, pool));
  auto issuance = KORVANE_TRY(IssuanceVerifier::create(pool));
  return NativeVerifier(std::move(transaction), std::move(settlement), std::move(issuance), pool);
}

Result<NativeVerifier> NativeVerifier::for_genesis(const ProofGenesis& genesis, WorkerPool& pool) {
  NativeVerifier verifier = KORVANE_TRY(create(pool));
  auto hiding = KORVANE_TRY(hiding::Verifier::create(genesis, pool));
  verifier.hiding_.emplace(std::move(hiding));
  return verifier;
}

bool NativeVerifier::authenticates(const ProofGenesis& genesis) const {
  return hiding_ && hiding_->authenticates(genesis);
}

VerificationResult NativeVerifier::verify_transaction(const TransactionProof& proof) const {
  if (hiding_) return hiding_->transaction(proof);
  if (proof.context.version != FORMAT_VERSION || !proof.context.snapshot) {
    return unprepared("native transaction requires a locally selected canonical snapshot",
                      NativePreparation::context);
  }
  const auto canonical = PublicTransaction::decode(proof.transaction.encode());
  if (!canonical) {
    return unprepared("public transaction: " + std::string(text(canonical.error())),
                      NativePreparation::structure);
  }
  return transaction_.verify(proof.proof,
                             canonical->statement(proof.context, proof.fee, proof.root));
}

VerificationResult NativeVerifier::verify_settlement(const SettlementProof& proof) const {
  if (hiding_) return hiding_->settlement(proof);
  if (proof.fees.size() != SETTLEMENT_CAPACITY) {
    return unprepared("native settlement requires exactly 576 locally derived fee commitments",
                      NativePreparation::context);
  }
  const auto statement = settlement_public(proof.fees, proof.plan, proof.network,
                                           proof.transaction_list_digest, proof.rewards);
  if (!statement) return unprepared(statement.error().text, NativePreparation::context);
  return settlement_.verify(proof.proof, *statement);
}

VerificationResult NativeVerifier::verify_issuance(const IssuanceDeclaration& declaration,
                                                   ByteView proof) const {
  if (hiding_) return hiding_->issuance(declaration, proof);
  return issuance_.verify_typed(declaration, proof);
}

}  // namespace korvane::proofs
