#include "chain/stark/commitment/scheme.hpp"

namespace korvane::stark {

Result<Committed> CommitmentScheme::commit_quotient(std::span<const Matrix> chunks) {
  Polynomials polynomials = KORVANE_TRY(mask_quotient(chunks));
  return commit_polynomials(std::move(polynomials));
}

}  // namespace korvane::stark
