#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "chain/stark/field/digest.hpp"
#include "chain/stark/field/extension.hpp"
#include "chain/stark/field/field.hpp"
#include "chain/stark/field/poseidon2.hpp"

// The inner loops of the proving library. Each call is the work of one thread. There is one version
// for each instruction set, and all give equal results.
//
// Matrices lie row by row: column c of row r is rows[r * stride + c]. A column is a polynomial, by
// its coefficients (row i holds coefficient i) or by its values. Nothing has to be aligned. Inputs
// and outputs do not overlap, unless it says so. The time that a call takes depends on sizes only,
// unless it says so.
namespace korvane::stark {

// ---- hashing

void permute_all(std::span<HashState> states);

// digests[r] = sponge(the first `elements` of row r)
void hash_rows(const Field* rows, std::size_t stride, std::size_t elements, std::size_t count,
               Digest* digests);

// digests[r] from SHAKE256 over the header, the first `elements` of row r and their number:
// elements as 4 bytes each, their number as 8, little-endian. Each 4 bytes squeezed, less their
// lowest bit, give an element if they are below the field's order. What 64 of them leave open is 0.
// The length of the header is a multiple of 4. The time depends on the digests.
void hash_rows_shake(std::span<const std::uint8_t> header, const Field* rows, std::size_t stride,
                     std::size_t elements, std::size_t count, Digest* digests);

// parents[i] = compress(children[2i], children[2i + 1])
void compress_pairs(const Digest* children, std::size_t count, Digest* parents);

// The smallest number from `first` to `first + count - 1` that gives proof of work, else `first +
// count`: put as an element into the state at `position`, it makes the permutation give an element
// 11 whose canonical number ends in `bits` zeros. The numbers are below the field's order, and
// `bits` is below 32. The time depends on everything.
std::uint32_t search_work(const HashState& state, std::size_t position, unsigned bits,
                          std::uint32_t first, std::uint32_t count);

// ---- polynomials

// From 2^log_size coefficients to the values on shift · H, where H is the group of order 2^log_size
// that ω = root_of_unity(log_size) generates. Row j of the values is at shift · ω^i, where i is j
// with its log_size bits reversed. `values` may be `coefficients`, with the same stride.
//
// The first half of the rows are the values on shift · H' in this same order, with H' the group of
// half the order. The second half are those on shift · ω · H'.
void evaluate_coset(const Field* coefficients, std::size_t coefficients_stride, std::size_t columns,
                    unsigned log_size, Field shift, Field* values, std::size_t values_stride);

// The way back. `shift` is not 0.
void interpolate_coset(const Field* values, std::size_t values_stride, std::size_t columns,
                       unsigned log_size, Field shift, Field* coefficients,
                       std::size_t coefficients_stride);

// ---- sums of elements with weights

// sums[c] = Σ_r weights[r] · rows[r][c]. This evaluates polynomials at a point, whose powers are
// the weights; or at eight points of the field, whose powers are their coordinates.
void sum_rows(const Field* rows, std::size_t stride, std::size_t columns, std::size_t count,
              const Extension* weights, Extension* sums);

// sums[r] = Σ_c weights[c] · rows[r][c]
void sum_columns(const Field* rows, std::size_t stride, std::size_t columns, std::size_t count,
                 const Extension* weights, Extension* sums);

// ---- random elements

// What blocks of the cipher give to the stream of random_elements.hpp, which is what one uses: at
// most 16 elements a block, and room for that many in `out`. Returns their number. `blocks` is a
// multiple of 16.
std::size_t make_random_elements(std::span<const std::uint32_t, 8> key, std::uint64_t first_block,
                                 std::size_t blocks, Field* out);

// ---- choice of the instruction set

enum class InstructionSet { plain, avx2, avx512 };

bool is_available(InstructionSet set);

// The best available one is in use from the start. Tests and benchmarks try the others; they must
// be available, and no call may run meanwhile.
void use_instruction_set(InstructionSet set);
InstructionSet instruction_set_in_use();

}  // namespace korvane::stark
