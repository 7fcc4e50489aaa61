#include "chain/stark/prover/relation.hpp"

#include <numeric>

namespace korvane::stark {
namespace {

std::vector<std::size_t> first_numbers(std::size_t count) {
  std::vector<std::size_t> numbers(count);
  std::iota(numbers.begin(), numbers.end(), std::size_t{0});
  return numbers;
}

}  // namespace

std::vector<std::size_t> Relation::main_next_row_columns() const { return first_numbers(width()); }

std::vector<std::size_t> Relation::preprocessed_next_row_columns() const {
  return first_numbers(preprocessed_width());
}

}  // namespace korvane::stark
