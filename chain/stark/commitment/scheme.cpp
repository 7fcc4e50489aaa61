#include "chain/stark/commitment/scheme.hpp"

namespace korvane::stark {

Result<Committed> CommitmentScheme::commit_quotient(std::span<const Matrix> chunks) {
  Extensions extensions = KORVANE_TRY(extend_quotient(chunks));
  return commit_extensions(std::move(extensions));
}

}  // namespace korvane::stark
