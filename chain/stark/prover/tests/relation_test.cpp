#include "chain/stark/prover/relation.hpp"

#include <gtest/gtest.h>

#include "chain/stark/prover/analysis.hpp"
#include "chain/stark/prover/packed.hpp"
#include "chain/stark/prover/permutation.hpp"
#include "chain/stark/testing/relations.hpp"

namespace korvane::stark {
namespace {

TEST(Relation, TellsItsTrueDegree) {
  const FibonacciProducts products(64);
  EXPECT_EQ(count_constraints(products).constraints, 6u);
  EXPECT_EQ(count_constraints(products).degree, products.max_constraint_degree());
  const HashChains chain({.copies = 2});
  EXPECT_EQ(count_constraints(chain).constraints, 2 * (PERMUTATION_CONSTRAINTS + 48));
  EXPECT_EQ(count_constraints(chain).degree, chain.max_constraint_degree());
}

TEST(Relation, CheckNamesTheFirstBrokenConstraint) {
  const FibonacciProducts relation(64);
  const struct {
    std::size_t row, column;
    BrokenConstraint broken;
  } cases[] = {
      {0, 0, {0, 1}},                      // the sum on the next row
      {0, 2, {0, 4}},                      // the product
      {3, 2, {3, 4}},   {20, 0, {19, 0}},  // a is the b of the row before
      {63, 1, {62, 1}},
  };
  for (const auto& [row, column, broken] : cases) {
    Instance instance = relation.instance();
    EXPECT_EQ(find_broken_constraint(relation, instance.trace, instance.public_values),
              std::nullopt);
    instance.trace.row(row)[column] += Field(1);
    EXPECT_EQ(find_broken_constraint(relation, instance.trace, instance.public_values), broken);
  }
  for (std::size_t i = 0; i < 3; ++i) {
    Instance instance = relation.instance();
    instance.public_values[i] += Field(1);
    const BrokenConstraint broken[] = {{0, 2}, {63, 3}, {3, 5}};
    EXPECT_EQ(find_broken_constraint(relation, instance.trace, instance.public_values), broken[i]);
  }
}

// Every cell of a permutation is bound: changing it breaks the constraint of the first cell that is
// computed from it, or its own.
TEST(Permutation, ConstraintsBindEveryCell) {
  HashState input;
  for (std::size_t i = 0; i < HASH_WIDTH; ++i) input[i] = Field(i);
  std::array<Field, PERMUTATION_COLUMNS> columns;
  write_permutation(input, columns);
  HashState output = input;
  permute(output);
  EXPECT_TRUE(std::ranges::equal(output, std::span(columns).subspan(PERMUTATION_OUTPUT)));
  EXPECT_EQ(columns[24].value(), 681942915u);
  EXPECT_EQ(columns[25].value(), 1404009902u);

  const HashChains chain({.height = 2});
  Instance instance = chain.instance(7);
  for (std::size_t column = 0; column < PERMUTATION_COLUMNS; ++column) {
    instance.trace.row(1)[column] += Field(1);
    const auto broken = find_broken_constraint(chain, instance.trace, instance.public_values);
    instance.trace.row(1)[column] -= Field(1);
    ASSERT_TRUE(broken);
    if (column >= HASH_WIDTH) {
      EXPECT_EQ(*broken, (BrokenConstraint{1, column - HASH_WIDTH}));
    }
  }
}

TEST(Packed, ComputesLikeTheField) {
  const std::uint32_t words[] = {0,          1,          2,          0x01fffffe,
                                 0x3f800000, 0x3f800001, 0x7effffff, 0x7f000000};
  for (const std::uint32_t word : words) {
    for (std::size_t first = 0; first < 8; first += Packed::LANES) {
      std::array<Field, Packed::LANES> b, sum, difference, product;
      for (std::size_t i = 0; i < b.size(); ++i) b[i] = Field::from_word(words[first + i]);
      const Field a = Field::from_word(word);
      (Packed(a) + Packed::load(b.data())).store(sum.data());
      (Packed(a) - Packed::load(b.data())).store(difference.data());
      (Packed(a) * Packed::load(b.data())).store(product.data());
      for (std::size_t i = 0; i < b.size(); ++i) {
        EXPECT_EQ(sum[i], a + b[i]);
        EXPECT_EQ(difference[i], a - b[i]);
        EXPECT_EQ(product[i], a * b[i]);
      }
    }
  }
}

}  // namespace
}  // namespace korvane::stark
