#include "chain/proofs/proving/network_proofs.hpp"

#include <algorithm>

#include "chain/proofs/profile/keys/verifying_keys.hpp"
#include "chain/proofs/profile/profile_identity.hpp"
#include "chain/proofs/settlement/settlement_statement.hpp"

namespace korvane::proofs::network_proofs {
namespace {

constexpr std::string_view NO_SNAPSHOT =
    "native transaction requires a locally selected canonical snapshot";
constexpr std::string_view OTHER_NETWORK = "salted transaction network differs from genesis";

std::unexpected<VerificationFailure> unprepared(std::string_view message) {
  return std::unexpected<VerificationFailure>(
      NotChecked{std::string(message), NotCheckedReason::context});
}

// Returns why prover and verifier refuse a context. Empty if the context is valid.
std::string_view wrong_context(const Id& network, const ProofContext& context) {
  if (context.version != FORMAT_VERSION || !context.snapshot) return NO_SNAPSHOT;
  if (context.network != network) return OTHER_NETWORK;
  return {};
}

}  // namespace

Result<Context> Context::from_genesis(const ProofGenesis& genesis) {
  const Context context{genesis.network, {genesis.genesis, genesis.rules, proving_code_identity()}};
  for (const Id& id : {context.network, context.binding.genesis, context.binding.rules,
                       context.binding.proving_code}) {
    if (id == Id{}) return fail("salted native proof binding must be nonzero");
  }
  return context;
}

VerificationFailure frame_rejected() {
  return NotChecked{"salted native proof frame rejected", NotCheckedReason::structure};
}

std::expected<TransactionStatement, VerificationFailure> transaction_statement(
    const Id& network, const TransactionProof& proof) {
  const std::string_view wrong = wrong_context(network, proof.context);
  if (!wrong.empty()) return unprepared(wrong);
  const auto canonical = PublicTransaction::decode(proof.transaction.encode());
  if (!canonical) return std::unexpected(frame_rejected());
  return canonical->statement(proof.context, proof.fee, proof.root);
}

std::expected<std::vector<Field>, VerificationFailure> settlement_statement(
    const Id& network, const SettlementProof& proof) {
  if (proof.network != network) {
    return unprepared("salted settlement network differs from genesis");
  }
  if (proof.fees.size() != SETTLEMENT_CAPACITY) {
    return unprepared("native settlement requires exactly 576 locally derived fee commitments");
  }
  auto statement = make_settlement_statement(proof.fees, proof.plan, proof.network,
                                             proof.transaction_list_digest, proof.rewards);
  if (!statement) return unprepared(statement.error().text);
  return *std::move(statement);
}

std::expected<std::vector<Field>, VerificationFailure> issuance_statement(
    const Id& network, const IssuanceDeclaration& declaration) {
  if (declaration.network != network) {
    return unprepared("salted issuance network differs from genesis");
  }
  return declaration.public_inputs();
}

Result<BoundStatement> bind_witness(const Id& network, TransactionWitness& witness,
                                    const PublicTransaction& transaction,
                                    const ProofContext& context) {
  const std::string_view wrong = wrong_context(network, context);
  if (!wrong.empty()) return fail(std::string(wrong));
  KORVANE_TRY(
      or_text(transaction.bind_witness(witness, context), "transaction witness binding rejected"));
  const Digest root = witness.anchors_root();
  const std::uint64_t height = context.snapshot->height;
  KORVANE_TRY(witness.check_with_height(root, height));
  const Digest fee = Hasher::fee_commitment(witness.slot.fee, witness.slot.fee_blind);
  return BoundStatement{fee, root, height};
}

SettlementCommitments::SettlementCommitments(const SettlementWitness& witness)
    : rewards(witness.reward_commitments()) {
  for (const SettlementSlot& slot : witness.slots) fees.push_back(slot.commitment);
}

SettlementProof SettlementCommitments::of(const SettlementWitness& witness, ByteView frame) const {
  return {fees, witness.plan, witness.network, witness.transaction_list_digest, rewards, frame};
}

Result<> check_binding(const Id& network, const SettlementWitness& witness) {
  if (witness.network != network || witness.capacity() != SETTLEMENT_CAPACITY) {
    return fail("salted settlement witness binding differs");
  }
  return {};
}

Result<Verifier> Verifier::create(const ProofGenesis& genesis, WorkerPool& pool) {
  std::vector<stark::VerifyingKey> keys;
  for (const RelationInForce& relation : RELATIONS_IN_FORCE) {
    keys.push_back(KORVANE_TRY(load_salted_key(relation)));
  }
  const Context context = KORVANE_TRY(Context::from_genesis(genesis));
  std::vector<Bound> bound;
  for (std::size_t i = 0; i < keys.size(); ++i) {
    const RelationInForce& relation = RELATIONS_IN_FORCE[i];
    RelationVerifier verifier(relation, std::move(keys[i]), pool);
    auto shape = KORVANE_TRY(
        or_text(NativeProofShape::from_trusted(verifier.constraints(), verifier.verification_key(),
                                               verifier.profile(), relation.relation,
                                               context.binding, relation.proof_limit),
                "local salted native proof shape rejected"));
    const TranscriptContext transcript =
        KORVANE_TRY(TranscriptContext::create(context.network, context.binding, shape.identity()));
    bound.push_back({std::move(verifier), std::move(shape), transcript});
  }
  return Verifier(context, std::move(bound));
}

bool Verifier::authenticates(const ProofGenesis& genesis) const {
  const auto context = Context::from_genesis(genesis);
  return context && *context == context_;
}

VerificationResult Verifier::verify(Relation relation, ByteView frame,
                                    std::span<const Field> statement) const {
  const Bound& bound_relation = bound(relation);
  const auto proof = bound_relation.shape.decode(frame);
  if (!proof) return std::unexpected(frame_rejected());
  const auto verified =
      bound_relation.verifier.verify_with_context(bound_relation.transcript, *proof, statement);
  if (!verified) return std::unexpected(Rejected{relation});
  return {};
}

VerificationResult Verifier::verify_transaction(const TransactionProof& proof) const {
  const TransactionStatement statement =
      KORVANE_TRY(transaction_statement(context_.network, proof));
  return verify(Relation::transaction, proof.proof, statement);
}

VerificationResult Verifier::verify_settlement(const SettlementProof& proof) const {
  const std::vector<Field> statement = KORVANE_TRY(settlement_statement(context_.network, proof));
  return verify(Relation::settlement, proof.proof, statement);
}

VerificationResult Verifier::verify_issuance(const IssuanceDeclaration& declaration,
                                             ByteView frame) const {
  const std::vector<Field> statement =
      KORVANE_TRY(issuance_statement(context_.network, declaration));
  return verify(Relation::issuance, frame, statement);
}

Result<Prover> Prover::create(const ProofGenesis& genesis, WorkerPool& pool) {
  return Prover(KORVANE_TRY(Verifier::create(genesis, pool)), pool);
}

Result<Bytes> Prover::prove_transaction(TransactionWitness&& witness,
                                        const PublicTransaction& transaction,
                                        const ProofContext& context) const {
  const BoundStatement bound =
      KORVANE_TRY(bind_witness(verifier_.context().network, witness, transaction, context));
  const Verifier::Bound& relation = verifier_.bound(Relation::transaction);
  const ProvenStatement proven = KORVANE_TRY(
      prove_salted_transaction(relation.transcript, witness, bound.snapshot_height, pool_));
  if (!std::ranges::equal(proven.public_values,
                          transaction.statement(context, bound.fee, bound.root))) {
    return fail("salted transaction statement reconstruction mismatch");
  }
  Bytes frame = KORVANE_TRY(
      or_text(relation.shape.encode(proven.proof), "salted transaction encoding failed"));
  const VerificationResult verified =
      verifier_.verify_transaction({transaction, context, bound.fee, bound.root, frame});
  if (!verified) return fail(text(verified.error()));
  return frame;
}

Result<Bytes> Prover::prove_settlement(const SettlementWitness& witness) const {
  KORVANE_TRY(check_binding(verifier_.context().network, witness));
  const Verifier::Bound& relation = verifier_.bound(Relation::settlement);
  const ProvenStatement proven =
      KORVANE_TRY(prove_salted_settlement(relation.transcript, witness, pool_));
  const SettlementCommitments commitments(witness);
  const std::vector<Field> statement =
      KORVANE_TRY(make_settlement_statement(commitments.fees, witness.plan, witness.network,
                                            witness.transaction_list_digest, commitments.rewards));
  if (proven.public_values != statement) {
    return fail("salted settlement statement reconstruction mismatch");
  }
  Bytes frame = KORVANE_TRY(
      or_text(relation.shape.encode(proven.proof), "salted settlement encoding failed"));
  const VerificationResult verified = verifier_.verify_settlement(commitments.of(witness, frame));
  if (!verified) return fail(text(verified.error()));
  return frame;
}

}  // namespace korvane::proofs::network_proofs
