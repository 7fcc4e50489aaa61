#pragma once

#include <span>

#include "chain/stark/prover/verifier.hpp"

namespace korvane::stark {

// Observes everything that the first challenge must depend on. Prover and verifier both call it.
inline void observe_statement(Challenger& challenger, const VerifyingKey& key,
                              std::span<const Digest> trace_cap,
                              std::span<const Field> public_values) {
  challenger.observe(Field(key.degree_bits));
  challenger.observe(Field(key.degree_bits - 1));
  challenger.observe(Field(key.preprocessed_width));
  challenger.observe(trace_cap);
  challenger.observe(key.preprocessed_cap);
  challenger.observe(public_values);
}

// Returns the points at which a round is opened: one outside the trace and, if constraints read the
// next row, the point that stands for it.
inline std::vector<Extension> opening_points(const ProofLayout& layout, std::size_t round,
                                             const Extension& zeta) {
  if (layout.rounds[round].points == 1) return {zeta};
  return {zeta, zeta * root_of_unity(layout.degree_bits - 1)};
}

}  // namespace korvane::stark
