#pragma once

// arithmetic.hpp comes first, because the others need it.
#include "chain/stark/field/packed/arithmetic.hpp"
#include "chain/stark/field/packed/hash.hpp"
#include "chain/stark/field/packed/random_elements.hpp"
#include "chain/stark/field/packed/shake256.hpp"
#include "chain/stark/field/packed/sums.hpp"
#include "chain/stark/field/packed/transforms.hpp"

constexpr KernelTable table_with(void (*permute)(std::uint32_t* state)) {
  return {permute,        permute_all,         hash_rows,      hash_rows_shake,
          compress_pairs, search_work,         evaluate_coset, interpolate_coset,
          weighted_sums,  multiply_extensions, random_elements};
}
