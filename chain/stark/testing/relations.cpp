#include "chain/stark/testing/relations.hpp"

#include <algorithm>

#include "chain/stark/prover/builders.hpp"
#include "chain/stark/prover/permutation.hpp"

namespace korvane::stark {

Matrix FibonacciProducts::preprocessed_trace() const {
  Matrix trace(height_, 2);
  for (std::size_t i = 0; i < height_; ++i) {
    trace.row(i)[0] = Field(i == 3);
    trace.row(i)[1] = Field(i * i + 7);
  }
  return trace;
}

Instance FibonacciProducts::instance() const {
  Matrix trace(height_, 3);
  const Matrix preprocessed = preprocessed_trace();
  Field a(2), b(3);
  for (std::size_t i = 0; i < height_; ++i) {
    const auto row = trace.row(i);
    row[0] = a;
    row[1] = b;
    row[2] = a * b * preprocessed.row(i)[1];
    a = row[1];
    b = row[0] + row[1];
  }
  std::vector<Field> public_values{Field(2), trace.row(height_ - 1)[1], trace.row(3)[2]};
  return {std::move(trace), std::move(public_values)};
}

template <class Builder>
void FibonacciProducts::constrain(Builder& builder) const {
  const auto& [row, next] = builder.main();
  const auto& fixed = builder.preprocessed().current;
  builder.when_transition().assert_eq(next[0], row[1]);
  builder.when_transition().assert_eq(next[1], row[0] + row[1]);
  builder.when_first_row().assert_eq(row[0], builder.public_value(0));
  builder.when_last_row().assert_eq(row[1], builder.public_value(1));
  builder.assert_eq(row[2], row[0] * row[1] * fixed[1]);
  builder.when(fixed[0]).assert_eq(row[2], builder.public_value(2));
}

void FibonacciProducts::eval(AnyBuilder builder) const {
  std::visit([this](auto* any) { constrain(*any); }, builder);
}

std::size_t HashChains::width() const {
  return shape_.copies * PERMUTATION_COLUMNS + shape_.extra_columns;
}

std::size_t HashChains::num_public_values() const {
  return 2 * shape_.copies * Digest::ELEMENTS + shape_.extra_public_values;
}

Matrix HashChains::preprocessed_trace() const {
  Matrix trace(shape_.height, shape_.preprocessed_width);
  for (std::size_t i = 0; i < shape_.height; ++i) {
    trace.row(i)[i % shape_.preprocessed_width] = Field(1);
  }
  return trace;
}

Instance HashChains::instance(std::uint32_t key) const {
  Matrix trace(shape_.height, width());
  std::vector<Field> public_values;
  for (std::size_t copy = 0; copy < shape_.copies; ++copy) {
    HashState input{};
    input[0] = Field(copy);
    public_values.insert(public_values.end(), input.begin(), input.begin() + Digest::ELEMENTS);
    for (std::size_t i = HASH_RATE; i < HASH_WIDTH; ++i) input[i] = Field(std::uint64_t{key} + i);
    std::span<const Field> output;
    for (std::size_t i = 0; i < shape_.height; ++i) {
      const auto cells = trace.row(i).subspan(copy * PERMUTATION_COLUMNS, PERMUTATION_COLUMNS);
      write_permutation(input, cells);
      output = cells.subspan(PERMUTATION_OUTPUT, Digest::ELEMENTS);
      std::ranges::copy(output, input.begin());
    }
    public_values.insert(public_values.end(), output.begin(), output.end());
    wipe_value(input);
  }
  for (std::size_t i = 0; i < shape_.height; ++i) {
    for (Field& cell : trace.row(i).last(shape_.extra_columns)) cell = Field(key);
  }
  public_values.resize(num_public_values());
  return {std::move(trace), std::move(public_values)};
}

template <class Builder>
void HashChains::constrain(Builder& builder) const {
  for (std::size_t copy = 0; copy < shape_.copies; ++copy) {
    const auto [row, next] =
        builder.main().columns(copy * PERMUTATION_COLUMNS, PERMUTATION_COLUMNS);
    constrain_permutation(builder, row);
    const std::size_t first_public = 2 * copy * Digest::ELEMENTS;
    for (std::size_t i = 0; i < Digest::ELEMENTS; ++i) {
      const auto& output = row[PERMUTATION_OUTPUT + i];
      builder.when_transition().assert_eq(next[i], output);
      builder.when_transition().assert_eq(next[HASH_RATE + i], row[HASH_RATE + i]);
      builder.when_first_row().assert_eq(row[i], builder.public_value(first_public + i));
      builder.when_last_row().assert_eq(output,
                                        builder.public_value(first_public + Digest::ELEMENTS + i));
    }
  }
  // These hold because extra columns are constant and extra public values zero.
  const auto [row, next] =
      builder.main().columns(width() - shape_.extra_columns, shape_.extra_columns);
  const auto& fixed = builder.preprocessed().current;
  for (std::size_t i = 0; i < shape_.extra_constraints; ++i) {
    const std::size_t column = i % shape_.extra_columns;
    auto difference = next[column] - row[column];
    if (shape_.extra_public_values != 0) {
      difference = difference +
                   builder.public_value(num_public_values() - 1 - i % shape_.extra_public_values);
    }
    builder.when(fixed[i % fixed.size()]).assert_zero(row[column] * difference);
  }
}

void HashChains::eval(AnyBuilder builder) const {
  std::visit([this](auto* any) { constrain(*any); }, builder);
}

}  // namespace korvane::stark
