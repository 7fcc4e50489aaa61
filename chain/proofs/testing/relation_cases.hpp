#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "chain/proofs/notes/asset_id.hpp"
#include "chain/stark/prover/analysis.hpp"

namespace korvane::proofs {

// A trace for one of the relations. Honest traces satisfy all constraints. Each of the others
// contains one lie, and is otherwise right if possible. `broken` is the first constraint that it
// breaks.
struct RelationCase {
  std::string name;
  std::shared_ptr<const stark::Relation> relation;
  std::function<stark::Instance()> instance;
  std::optional<stark::BrokenConstraint> broken;
};
std::vector<RelationCase> transaction_cases();
std::vector<RelationCase> settlement_cases();
std::vector<RelationCase> issuance_cases();

// Evaluates all constraints of a relation on made-up cells and folds the results into one number.
// It depends on every constraint, its place and its sign.
Field fold_constraints(const stark::Relation& relation);
// Folds the cells of a trace and its public values into one number.
Field fold_instance(const stark::Instance& instance);

}  // namespace korvane::proofs
