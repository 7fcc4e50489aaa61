#include "chain/proofs/testing/network_cases.hpp"

#include "chain/proofs/testing/issuance_trace.hpp"

namespace korvane::proofs {

SamplePayment::SamplePayment(std::uint32_t which)
    : number(which), context{.network = SAMPLE_GENESIS.network, .snapshot = {{70'005, {{4}}}}} {
  const TransactionWitness paid = witness();
  const PublicInputs inputs = paid.slot.public_inputs();
  transaction.nullifiers = inputs.nullifiers;
  transaction.commitments = inputs.output_commitments;
  transaction.payment.view_tag = 7;
  fee = inputs.fee_commitment;
  root = paid.anchors_root();
}

TransactionWitness SamplePayment::witness() const {
  TransactionWitness witness = payment_witness();
  witness.slot.inputs[0].rho = digest_from(1000 + number);
  witness.slot.fee_blind[0] = Field(number);
  plant_inputs(witness.slot);
  return witness;
}

SettlementWitness sample_settlement(std::span<const SamplePayment> payments) {
  std::vector<std::uint64_t> fees(SETTLEMENT_CAPACITY);
  std::vector<SlotWitness> slots;
  for (const SamplePayment& payment : payments) {
    slots.push_back(payment.witness().slot);
    fees[slots.size() - 1] = slots.back().fee;
  }
  SettlementWitness witness = settlement_witness(fees, RewardMode::holder);
  witness.network = SAMPLE_GENESIS.network;
  for (std::size_t i = 0; i < slots.size(); ++i) {
    witness.slots[i].opening.blind = slots[i].fee_blind;
    witness.slots[i].commitment = payments[i].fee;
  }
  return witness;
}

SampleIssuance::SampleIssuance() {
  declaration.network = SAMPLE_GENESIS.network;
  declaration.version = 1;
  declaration.asset_id = issued_asset();
  declaration.metadata.name = "sample";
  for (std::uint32_t i = 0; i < ISSUANCE_NOTES; ++i) {
    notes.push_back(
        {issued_asset(), digest_from(1), 1000 + i, 0, digest_from(2 + i), digest_from(9)});
    declaration.public_supply += notes.back().value;
    declaration.note_commitments.push_back(Hasher::note_commitment(notes.back()));
  }
}

Result<Bytes> SampleIssuance::prove(const network_proofs::Verifier& verifier,
                                    WorkerPool& pool) const {
  const auto& relation = verifier.bound(Relation::issuance);
  const IssuanceAir air(ISSUANCE_NOTES, relation.verifier.profile().minimum_height());
  const stark::ProvingKey setup = KORVANE_TRY(shared_setup(ISSUANCE_IN_FORCE, pool));
  const ProvenStatement proven =
      KORVANE_TRY(prove_with_context(relation.transcript, relation.verifier.profile(), air,
                                     issuance_instance(air, notes, declaration.binding()), setup,
                                     pool, "issuance proving failed"));
  return or_text(relation.shape.encode(proven.proof), "issuance encoding failed");
}

}  // namespace korvane::proofs
