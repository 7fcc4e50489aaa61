#include "chain/stark/prover/analysis.hpp"

#include <ostream>
#include <vector>

#include "chain/stark/prover/builders.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::stark {

ConstraintCount count_constraints(const Relation& relation) {
  const std::vector<Degree> main(relation.width(), Degree(1));
  const std::vector<Degree> preprocessed(relation.preprocessed_width(), Degree(1));
  const std::vector<Field> public_values(relation.num_public_values());
  const ConstraintInputs<Degree> inputs{.main = {main, main},
                                        .preprocessed = {preprocessed, preprocessed},
                                        .public_values = public_values,
                                        .is_first_row = Degree(1),
                                        .is_last_row = Degree(1),
                                        .is_transition = Degree(0)};
  DegreeBuilder builder(inputs);
  relation.eval(&builder);
  return {builder.constraints(), builder.degree()};
}

std::optional<BrokenConstraint> find_broken_constraint(const Relation& relation,
                                                       const Matrix& trace,
                                                       std::span<const Field> public_values) {
  const Matrix preprocessed = relation.preprocessed_trace();
  KORVANE_REQUIRE(trace.width() == relation.width() && preprocessed.height() == trace.height() &&
                      public_values.size() == relation.num_public_values(),
                  "trace and public values fit the relation");
  const std::size_t height = trace.height();
  for (std::size_t row = 0; row < height; ++row) {
    const std::size_t next = (row + 1) % height;
    const ConstraintInputs<Field> inputs{
        .main = {trace.row(row), trace.row(next)},
        .preprocessed = {preprocessed.row(row), preprocessed.row(next)},
        .public_values = public_values,
        .is_first_row = Field(row == 0),
        .is_last_row = Field(next == 0),
        .is_transition = Field(next != 0)};
    RowBuilder builder(inputs);
    relation.eval(&builder);
    if (const auto constraint = builder.broken()) return BrokenConstraint{row, *constraint};
  }
  return std::nullopt;
}

std::ostream& operator<<(std::ostream& out, const BrokenConstraint& broken) {
  return out << "constraint " << broken.constraint << " fails on row " << broken.row;
}

}  // namespace korvane::stark
