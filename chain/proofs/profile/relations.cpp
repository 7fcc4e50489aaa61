#include "chain/proofs/profile/relations.hpp"

#include "chain/proofs/settlement/issuance_air.hpp"
#include "chain/proofs/settlement/settlement_air.hpp"
#include "chain/proofs/transaction/transaction_air.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::proofs {
namespace {

template <class Air>
ConstraintSystem system_of(Air air) {
  const std::size_t height = air.height();
  return {std::make_shared<Air>(std::move(air)), height};
}

}  // namespace

ConstraintSystem ConstraintSystem::of(const RelationInForce& relation) {
  const std::size_t least = relation.params.hiding_min_height();
  switch (relation.relation) {
    case Relation::transaction:
      return system_of(TransactionAir(least));
    case Relation::settlement:
      return system_of(SettlementAir(relation.capacity, least));
    case Relation::issuance:
      return system_of(IssuanceAir(relation.capacity, least));
    case Relation::complete_fee:
      break;
  }
  raise_fault("a relation that the network proves", __FILE__, __LINE__);
}

}  // namespace korvane::proofs
