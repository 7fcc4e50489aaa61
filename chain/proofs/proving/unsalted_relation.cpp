#include "chain/proofs/proving/unsalted_relation.hpp"

#include <bit>

namespace korvane::proofs {
namespace {

std::string admission(const ProofDecodeError& error) {
  return "native proof admission: " + text(error);
}

}  // namespace

Result<UnsaltedRelation> UnsaltedRelation::create(const RelationInForce& relation,
                                                  stark::VerifyingKey key,
                                                  std::string_view wrong_dimensions,
                                                  WorkerPool& pool) {
  ConstraintSystem system = ConstraintSystem::of(relation);
  if (key.preprocessed_width != system.relation->preprocessed_width() ||
      std::cmp_not_equal(key.degree_bits, std::bit_width(system.height))) {
    return fail(std::string(wrong_dimensions));
  }
  BuiltinFriConfig config = relation.params.config(pool);
  auto shape = ProofShape::from_trusted(*system.relation, key, config, relation.proof_limit);
  if (!shape) return fail(admission(shape.error()));
  return UnsaltedRelation(relation, std::move(system), std::move(key), std::move(config),
                          *std::move(shape));
}

VerificationResult UnsaltedRelation::verify(ByteView proof,
                                            std::span<const stark::Field> statement) const {
  const auto decoded = shape_.decode(proof);
  if (!decoded) {
    return std::unexpected(NotChecked{admission(decoded.error()), NotCheckedReason::structure});
  }
  if (!stark::verify(config_.scheme, config_.challenger, *system_.relation, *decoded, statement,
                     key_)) {
    return std::unexpected(Rejected{relation_.relation});
  }
  return {};
}

Result<stark::ProvingKey> UnsaltedRelation::set_up(WorkerPool& pool) const {
  BuiltinFriConfig config = relation_.params.config(pool);
  stark::ProvingKey setup = KORVANE_TRY(stark::set_up(config.scheme, *system_.relation));
  if (setup.verifying != key_) return fail("frozen native public key differs from its relation");
  return setup;
}

Result<Bytes> UnsaltedRelation::prove(const stark::Instance& instance,
                                      const stark::ProvingKey& setup, WorkerPool& pool) const {
  BuiltinFriConfig config = relation_.params.config(pool);  // with masks for this proof alone
  const stark::Proof proof =
      KORVANE_TRY(stark::prove(config.scheme, config.challenger, *system_.relation, instance.trace,
                               instance.public_values, setup, pool));
  return proof.encode(shape_.layout);
}

}  // namespace korvane::proofs
