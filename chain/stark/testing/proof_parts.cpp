#include "chain/stark/testing/proof_parts.hpp"

#include <fmt/core.h>

namespace korvane::stark {

std::vector<ProofPart> parts_of(Proof& proof) {
  std::vector<ProofPart> parts;
  const auto add = [&](std::string name, auto& elements) {
    const std::span all(elements);
    if (all.empty()) return;
    parts.push_back({std::move(name),
                     {reinterpret_cast<Field*>(all.data()), all.size_bytes() / sizeof(Field)}});
  };
  const auto add_one = [&](std::string name, Field& element) {
    parts.push_back({std::move(name), {&element, 1}});
  };
  add("cap of the trace", proof.trace_cap);
  add("cap of the quotient", proof.quotient_cap);
  add("cap of the random columns", proof.random_cap);
  OpeningProof& opening = proof.opening;
  add_one("batch work", opening.batch_work);
  add("final value", opening.final_value.coordinates);
  add_one("query work", opening.query_work);
  constexpr const char* ROUND_NAMES[ROUNDS] = {"random columns", "trace", "quotient",
                                               "preprocessed columns"};
  for (std::size_t i = 0; i < ROUNDS; ++i) {
    add(fmt::format("values, {}", ROUND_NAMES[i]), proof.values[i]);
    add(fmt::format("rows, {}", ROUND_NAMES[i]), opening.rounds[i].rows);
    add(fmt::format("salts, {}", ROUND_NAMES[i]), opening.rounds[i].salts);
    add(fmt::format("path, {}", ROUND_NAMES[i]), opening.rounds[i].path);
  }
  for (std::size_t i = 0; i < opening.folds.size(); ++i) {
    OpeningProof::Fold& fold = opening.folds[i];
    add(fmt::format("cap, fold {}", i), fold.cap);
    add_one(fmt::format("work, fold {}", i), fold.work);
    add(fmt::format("siblings, fold {}", i), fold.siblings);
    add(fmt::format("salts, fold {}", i), fold.salts);
    add(fmt::format("path, fold {}", i), fold.path);
  }
  return parts;
}

}  // namespace korvane::stark
