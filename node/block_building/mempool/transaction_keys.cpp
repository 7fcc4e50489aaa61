#include "node/block_building/mempool/transaction_keys.hpp"

#include <algorithm>

namespace korvane::block_building {

TransactionKeys TransactionKeys::of(const proofs::PublicTransaction& transaction) {
  TransactionKeys keys;
  std::ranges::transform(transaction.nullifiers, keys.nullifiers.begin(),
                         &proofs::Digest::to_bytes);
  std::ranges::transform(transaction.commitments, keys.commitments.begin(),
                         &proofs::Digest::to_bytes);
  return keys;
}

bool TransactionKeys::fit(const ledger::TemplateState& chain) const {
  const auto& [first, second, third] = commitments;
  if (nullifiers[0] == nullifiers[1] || first == second || first == third || second == third) {
    return false;
  }
  return std::ranges::none_of(nullifiers, [&](const auto& each) { return chain.is_spent(each); }) &&
         std::ranges::none_of(commitments, [&](const auto& each) { return chain.has_note(each); });
}

bool TransactionKeys::is_spent(const ledger::TemplateState& chain) const {
  return chain.is_spent(nullifiers[0]) && chain.is_spent(nullifiers[1]);
}

std::optional<SelectionKeys> SelectionKeys::from_positions(const CandidatePositions& positions) {
  SelectionKeys keys;
  for (const CandidatePosition& position : positions) {
    const auto transaction = proofs::PublicTransaction::decode(record_of(position).public_);
    if (!transaction) return std::nullopt;
    keys.add(TransactionKeys::of(*transaction));
  }
  return keys;
}

bool SelectionKeys::touches(const TransactionKeys& keys) const {
  const auto known = [](const auto& set) {
    return [&set](const auto& key) { return set.contains(key); };
  };
  return std::ranges::any_of(keys.nullifiers, known(nullifiers_)) ||
         std::ranges::any_of(keys.commitments, known(commitments_));
}

void SelectionKeys::add(const TransactionKeys& keys) {
  nullifiers_.insert(keys.nullifiers.begin(), keys.nullifiers.end());
  commitments_.insert(keys.commitments.begin(), keys.commitments.end());
}

void SelectionKeys::remove(const TransactionKeys& keys) {
  for (const auto& nullifier : keys.nullifiers) nullifiers_.erase(nullifier);
  for (const auto& commitment : keys.commitments) commitments_.erase(commitment);
}

}  // namespace korvane::block_building
