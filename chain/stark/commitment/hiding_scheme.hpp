#pragma once

#include <memory>

#include "chain/stark/commitment/leaf_hash.hpp"
#include "chain/stark/commitment/scheme.hpp"
#include "chain/stark/field/random_elements.hpp"

namespace korvane::stark {

// Opens commitments by folding a combination of the committed polynomials until one value is left.
// Random masks and salts keep the opening from revealing the trace. They may be used only once, so
// a scheme serves one proof.
class HidingScheme final : public CommitmentScheme {
 public:
  struct Streams {
    using Seed = std::span<const std::uint8_t, 32>;
    Streams(Seed mask_seed, Seed input_seed, Seed fold_seed)
        : masks(mask_seed), input_salts(input_seed), fold_salts(fold_seed) {}

    RandomElements masks;
    SaltStream input_salts;
    SaltStream fold_salts;
  };
  // The pool must outlive the scheme.
  HidingScheme(const Parameters& parameters, std::shared_ptr<const LeafHash> leaf_hash,
               Streams streams, WorkerPool& pool);

  const Parameters& parameters() const override { return parameters_; }
  Result<Committed> commit(const Matrix& trace) override;
  Result<Committed> commit_preprocessing(const Matrix& trace) override;
  Result<Polynomials> mask_quotient(std::span<const Matrix> chunks) override;
  Result<Committed> commit_polynomials(Polynomials polynomials) override;
  Result<Committed> commit_randomization(std::size_t trace_height) override;
  Result<Opening> open(std::span<const OpeningRound> rounds, Challenger& challenger) override;
  Result<> verify(std::span<const ClaimedRound> rounds, const OpeningProof& proof,
                  unsigned log_height, Challenger& challenger) const override;

 private:
  Parameters parameters_;
  std::shared_ptr<const LeafHash> leaf_hash_;
  Streams streams_;
  WorkerPool& pool_;
};

}  // namespace korvane::stark
