#include "chain/ledger/receipts/output_origins.hpp"

#include <algorithm>

namespace korvane::ledger {

Result<std::vector<OutputOrigin>> output_origins(const ReceiptBlock& block) {
  const Id block_id = KORVANE_TRY(or_text(block.header.id(), "origin_header"));
  std::vector<OutputOrigin> origins;
  const auto add = [&](auto source, const EncodedDigest& commitment) {
    origins.push_back({source, block.header.height, block_id, commitment});
  };

  for (std::uint32_t i = 0; i < block.transactions.size(); ++i) {
    const PublicRecord& record = block.transactions[i];
    const auto shown = KORVANE_TRY(
        or_text(proofs::PublicTransaction::decode(record.public_), "origin_transaction"));
    const Id statement_id = record.statement_id(block.header.chain_id);
    for (std::uint8_t output = 0; output < shown.commitments.size(); ++output) {
      add(OutputOrigin::Transaction{output, i, statement_id}, shown.commitments[output].to_bytes());
    }
  }
  for (std::uint32_t i = 0; i < block.issuances.size(); ++i) {
    const proofs::IssuanceDeclaration& declaration = block.issuances[i].declaration;
    const Id binding = declaration.binding();
    for (std::uint32_t note = 0; note < declaration.note_commitments.size(); ++note) {
      add(OutputOrigin::Issuance{i, note, binding}, declaration.note_commitments[note].to_bytes());
    }
  }
  for (std::uint32_t i = 0; i < block.rewards.size(); ++i) {
    add(OutputOrigin::Reward{i}, block.rewards[i].commitment);
  }
  for (std::uint32_t i = 0; i < block.fund_claims.size(); ++i) {
    const FundSpend& claim = block.fund_claims[i];
    add(OutputOrigin::FundClaim{claim.account, i, claim.nonce}, claim.commitment);
  }
  std::ranges::stable_sort(origins, {}, &OutputOrigin::commitment);
  return origins;
}

}  // namespace korvane::ledger
