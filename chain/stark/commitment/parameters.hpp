#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>

#include "chain/stark/field/field.hpp"

namespace korvane::stark {

// How much a proof repeats, searches and hides. The security of a relation follows from these and
// from its size; whoever changes one computes it again.
struct Parameters {
  unsigned log_blowup = 0;   // a polynomial is committed by 2^log_blowup times its size in values
  unsigned num_queries = 0;  // places at which all commitments are opened
  // Leading work: bits that must come out zero before columns are combined, after each fold, and
  // before the places are drawn.
  unsigned batch_pow_bits = 0;
  unsigned commit_pow_bits = 0;
  unsigned query_pow_bits = 0;
  std::size_t salt_elements = 0;  // random elements hashed behind every row of every matrix

  // Every private column holds as many random coefficients as the trace has rows. A proof reveals
  // combinations of them, and half of them must stay unknown.
  std::size_t smallest_height(std::size_t points) const {
    return std::bit_ceil(2 * (RANDOM_COMBINATIONS * points + num_queries));
  }
  std::size_t largest_height() const {
    return std::size_t{1} << (Field::TWO_ADICITY - 1 -
                              std::min(log_blowup, Field::TWO_ADICITY - 1));
  }

 private:
  static constexpr std::size_t RANDOM_COMBINATIONS =
      8;  // a point lies in the extension of degree 8
};

inline constexpr std::size_t RANDOM_CODEWORDS =
    8;                                           // random polynomials added to each private matrix
inline constexpr unsigned INPUT_CAP_HEIGHT = 1;  // log2 of the digests that commit to matrices
inline constexpr unsigned FOLD_CAP_HEIGHT = 2;   // and to the folds of their combination

}  // namespace korvane::stark
