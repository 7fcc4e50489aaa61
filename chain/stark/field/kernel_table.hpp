#pragma once

#include <cstddef>
#include <cstdint>

// What stands behind kernels.hpp for one instruction set. Sources with compiler flags of their own
// include this, so it holds declarations and plain data only: of an inline function the linker
// keeps one copy for the whole program, and that could be the one with instructions which the
// processor lacks.
//
// All elements are Montgomery words below the field's order.
namespace korvane::stark {

struct KernelTable {
  void (*permute)(std::uint32_t* state);
  void (*permute_all)(std::uint32_t* states, std::size_t count);
  void (*hash_rows)(const std::uint32_t* rows, std::size_t stride, std::size_t elements,
                    std::size_t count, std::uint32_t* digests);
  void (*hash_rows_shake)(const std::uint8_t* header, std::size_t header_bytes,
                          const std::uint32_t* rows, std::size_t stride, std::size_t elements,
                          std::size_t count, std::uint32_t* digests);
  void (*compress_pairs)(const std::uint32_t* children, std::size_t count, std::uint32_t* parents);
  std::uint32_t (*search_work)(const std::uint32_t* state, std::size_t position, unsigned bits,
                               std::uint32_t first, std::uint32_t count);

  // `roots` and `panel` are described in kernels.cpp.
  void (*evaluate_coset)(const std::uint32_t* roots, const std::uint32_t* coefficients,
                         std::size_t coefficients_stride, std::size_t columns, unsigned log_size,
                         std::uint32_t* panel, std::uint32_t* values, std::size_t values_stride);
  void (*interpolate_coset)(const std::uint32_t* roots, std::uint32_t scale,
                            const std::uint32_t* values, std::size_t values_stride,
                            std::size_t columns, unsigned log_size, std::uint32_t* panel,
                            std::uint32_t* coefficients, std::size_t coefficients_stride);

  // sums[s] = Σ_t weights[t] · elements[t * term_step + s * sum_step]; weights and sums have 8
  // coordinates.
  void (*weighted_sums)(const std::uint32_t* elements, std::size_t term_step, std::size_t sum_step,
                        std::size_t terms, std::size_t sums, const std::uint32_t* weights,
                        std::uint32_t* out);

  // The elements of `blocks` blocks, a multiple of 16; returns their number. `out` has room for 16
  // of each block.
  std::size_t (*random_elements)(const std::uint32_t* key, std::uint64_t first_block,
                                 std::size_t blocks, std::uint32_t* out);
};

inline constexpr std::size_t PANEL_COLUMNS = 16;  // of a transform's working memory

extern const KernelTable PLAIN_KERNELS;
extern const KernelTable AVX2_KERNELS;
extern const KernelTable AVX512_KERNELS;

// The hash's round constants, less the field's order (modulo 2^32): added to an element they give a
// number between the negative order and the order.
struct RoundWords {
  std::uint32_t first[4][24];
  std::uint32_t partial[23];
  std::uint32_t last[4][24];
};
extern const RoundWords ROUND_WORDS;

}  // namespace korvane::stark
