#include <algorithm>
#include <bit>

#include "chain/stark/commitment/folding.hpp"
#include "chain/stark/commitment/hiding_scheme.hpp"
#include "chain/stark/commitment/points.hpp"
#include "chain/stark/field/kernels.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::stark {
namespace {

constexpr std::size_t COLUMNS = 64;  // of a matrix in one task
constexpr std::size_t ROWS = 64;

// One matrix and, for the values that are opened, its place among them.
struct Part {
  const Matrix& matrix;
  std::size_t round;
  std::size_t number;  // in its round
};

std::vector<Part> parts_of(std::span<const OpeningRound> rounds) {
  std::vector<Part> parts;
  for (std::size_t round = 0; round < rounds.size(); ++round) {
    const auto& matrices = rounds[round].committed->extensions.matrices;
    for (std::size_t i = 0; i < matrices.size(); ++i) parts.push_back({matrices[i], round, i});
  }
  return parts;
}

// The points of all rounds, each once.
std::vector<Extension> distinct_points(std::span<const OpeningRound> rounds) {
  std::vector<Extension> points;
  for (const OpeningRound& round : rounds) {
    for (const Extension& point : round.points) {
      if (std::ranges::find(points, point) == points.end()) points.push_back(point);
    }
  }
  return points;
}

// Calls `body` side by side for groups of columns of all matrices.
void for_columns(
    std::span<const Part> parts, WorkerPool& pool,
    const std::function<void(const Part&, std::size_t first, std::size_t count)>& body) {
  struct Task {
    const Part* part;
    std::size_t first;
  };
  std::vector<Task> tasks;
  for (const Part& part : parts) {
    for (std::size_t first = 0; first < part.matrix.width(); first += COLUMNS) {
      tasks.push_back({&part, first});
    }
  }
  pool.parallel_for(tasks.size(), [&](std::size_t i) {
    const auto& [part, first] = tasks[i];
    body(*part, first, std::min(COLUMNS, part->matrix.width() - first));
  });
}

std::vector<std::vector<Extension>> evaluate(std::span<const OpeningRound> rounds,
                                             std::span<const Part> parts, WorkerPool& pool) {
  const std::size_t height = parts.front().matrix.height();
  const std::vector<Extension> points = distinct_points(rounds);
  std::vector<std::vector<Extension>> point_powers(points.size());
  pool.parallel_for(points.size(),
                    [&](std::size_t i) { point_powers[i] = powers(points[i], height); });

  std::vector<std::vector<Extension>> values;
  for (const OpeningRound& round : rounds) {
    const auto& matrices = round.committed->extensions.matrices;
    values.emplace_back(matrices.size() * matrices.front().width() * round.points.size());
  }
  for_columns(parts, pool, [&](const Part& part, std::size_t first, std::size_t count) {
    const auto& round_points = rounds[part.round].points;
    const std::size_t width = part.matrix.width();
    for (std::size_t z = 0; z < round_points.size(); ++z) {
      const auto point = std::ranges::find(points, round_points[z]) - points.begin();
      Extension* const to =
          values[part.round].data() + (part.number * round_points.size() + z) * width + first;
      sum_rows(part.matrix.elements().data() + first, width, count, height,
               point_powers[static_cast<std::size_t>(point)].data(), to);
    }
  });
  return values;
}

// The coefficients of the sum over every matrix and point of φ^e · (column − value)/(X − point),
// with e counting through all of them.
SecretVector<Extension> combine(std::span<const OpeningRound> rounds, std::span<const Part> parts,
                                const Extension& phi, WorkerPool& pool) {
  const std::size_t height = parts.front().matrix.height();
  const std::vector<Extension> points = distinct_points(rounds);
  std::size_t widest = 0;
  for (const Part& part : parts) widest = std::max(widest, part.matrix.width());
  const std::vector<Extension> phi_powers = powers(phi, widest + 1);

  struct Term {  // of one matrix at one point
    std::size_t point;
    Extension factor;
  };
  std::vector<std::vector<Term>> terms;
  Extension offset(Field(1));
  for (const Part& part : parts) {
    auto& of_part = terms.emplace_back();
    for (const Extension& point : rounds[part.round].points) {
      of_part.push_back(
          {static_cast<std::size_t>(std::ranges::find(points, point) - points.begin()), offset});
      offset *= phi_powers[part.matrix.width()];
    }
  }

  std::vector<SecretVector<Extension>> sums(points.size(), SecretVector<Extension>(height));
  const std::size_t block = std::min(height, ROWS);
  pool.parallel_for(height / block, [&](std::size_t task) {
    SecretVector<Extension> columns(block);
    for (std::size_t i = 0; i < parts.size(); ++i) {
      const Matrix& matrix = parts[i].matrix;
      sum_columns(matrix.row(task * block).data(), matrix.width(), matrix.width(), block,
                  phi_powers.data(), columns.data());
      for (const Term& term : terms[i]) {
        Extension* const sum = sums[term.point].data() + task * block;
        for (std::size_t row = 0; row < block; ++row) sum[row] += term.factor * columns[row];
      }
    }
  });

  // Division by X − point; the remainder, the value there, drops out.
  pool.parallel_for(points.size(), [&](std::size_t i) {
    Extension carried;
    for (std::size_t row = height; row-- > 0;) {
      const Extension next = sums[i][row] + carried * points[i];
      sums[i][row] = carried;
      carried = next;
    }
  });
  SecretVector<Extension> combined = std::move(sums.front());
  for (std::size_t i = 1; i < sums.size(); ++i) {
    for (std::size_t row = 0; row < height; ++row) combined[row] += sums[i][row];
  }
  return combined;
}

// 1/(2·y) for each pair of neighbours in a codeword of 2^log_size entries. Shorter codewords need
// the first of them.
std::vector<Field> half_inverses(unsigned log_size) {
  std::vector<Field> inverses{Field(2).inverse()};
  inverses.reserve(std::size_t{1} << (log_size - 1));
  for (unsigned bit = 2; bit <= log_size; ++bit) {
    const Field factor = root_of_unity(bit).inverse();
    const std::size_t known = inverses.size();
    for (std::size_t i = 0; i < known; ++i) inverses.push_back(inverses[i] * factor);
  }
  return inverses;
}

struct CommittedFold {
  std::vector<Extension> codeword;
  std::vector<Field> salts;
  MerkleTree tree;
};

}  // namespace

Result<Opening> HidingScheme::open(std::span<const OpeningRound> rounds, Challenger& challenger) {
  const std::vector<Part> parts = parts_of(rounds);
  const std::size_t height = parts.front().matrix.height();
  const unsigned log_height = static_cast<unsigned>(std::countr_zero(height));
  const unsigned log_rows = log_height + parameters_.log_blowup;
  const std::size_t salts = parameters_.salt_elements;

  Opening opening{.values = evaluate(rounds, parts, pool_), .proof = {}};
  OpeningProof& proof = opening.proof;
  for (const auto& values : opening.values) challenger.observe(values);
  proof.batch_work = challenger.work(parameters_.batch_pow_bits, pool_);
  const Extension phi = challenger.sample_extension();

  std::vector<Extension> codeword(height << parameters_.log_blowup);
  {
    const SecretVector<Extension> combined = combine(rounds, parts, phi, pool_);
    constexpr std::size_t WIDTH = Extension::DEGREE;
    pool_.parallel_for(std::size_t{1} << parameters_.log_blowup, [&](std::size_t coset) {
      evaluate_coset(combined.front().coordinates.data(), WIDTH, WIDTH, log_height,
                     row_point(coset * height, log_rows),
                     codeword[coset * height].coordinates.data(), WIDTH);
    });
  }

  const std::vector<Field> inverses = half_inverses(log_rows);
  std::vector<CommittedFold> folds;
  for (unsigned log_size = log_rows; log_size > parameters_.log_blowup; --log_size) {
    const std::size_t pairs = std::size_t{1} << (log_size - 1);
    CommittedFold& fold_data =
        folds.emplace_back(std::move(codeword), std::vector<Field>(pairs * salts),
                           MerkleTree(log_size - 1, FOLD_CAP_HEIGHT));
    const std::vector<Extension>& entries = fold_data.codeword;
    streams_.fold_salts.fill(fold_data.salts);
    const std::size_t block = std::min<std::size_t>(pairs, 256);
    pool_.parallel_for(pairs / block, [&](std::size_t task) {
      const std::size_t width = 2 * Extension::DEGREE + salts;
      std::vector<Field> leaves(block * width);
      auto next = leaves.begin();
      for (std::size_t pair = task * block; pair < (task + 1) * block; ++pair) {
        next = std::ranges::copy(entries[2 * pair].coordinates, next).out;
        next = std::ranges::copy(entries[2 * pair + 1].coordinates, next).out;
        next = std::copy_n(fold_data.salts.data() + pair * salts, salts, next);
      }
      hash_rows(leaves.data(), width, width, block, fold_data.tree.leaves().data() + task * block);
    });
    fold_data.tree.build(pool_);

    OpeningProof::Fold& opened = proof.folds.emplace_back();
    opened.cap.assign(fold_data.tree.cap().begin(), fold_data.tree.cap().end());
    challenger.observe(opened.cap);
    opened.work = challenger.work(parameters_.commit_pow_bits, pool_);
    const Extension beta = challenger.sample_extension();
    codeword = std::vector<Extension>(pairs);
    pool_.parallel_for(pairs / block, [&](std::size_t task) {
      for (std::size_t pair = task * block; pair < (task + 1) * block; ++pair) {
        codeword[pair] = fold(entries[2 * pair], entries[2 * pair + 1], inverses[pair], beta);
      }
    });
  }
  proof.final_value = codeword.front();  // all entries are equal
  challenger.observe(proof.final_value);
  for (std::size_t i = 0; i < folds.size(); ++i) challenger.observe(Field(1));
  proof.query_work = challenger.work(parameters_.query_pow_bits, pool_);

  std::vector<std::size_t> indices(parameters_.num_queries);
  for (std::size_t& index : indices) index = challenger.sample_bits(log_rows);

  // The opened rows are computed again. Eight places take the part of an extension's coordinates.
  constexpr std::size_t TOGETHER = Extension::DEGREE;
  std::vector<std::vector<Extension>> place_powers((indices.size() + TOGETHER - 1) / TOGETHER,
                                                   std::vector<Extension>(height));
  pool_.parallel_for(indices.size(), [&](std::size_t query) {
    const Field place = row_point(indices[query], log_rows);
    Field power(1);
    for (Extension& powers_at : place_powers[query / TOGETHER]) {
      powers_at.coordinates[query % TOGETHER] = power;
      power *= place;
    }
  });
  for (const OpeningRound& round : rounds) {
    const auto& matrices = round.committed->extensions.matrices;
    OpeningProof::Round& opened = proof.rounds.emplace_back();
    opened.rows.resize(indices.size() * matrices.size() * matrices.front().width());
    for (const std::size_t index : indices) {
      for (const auto& matrix_salts : round.committed->salts) {
        const auto first = matrix_salts.begin() + static_cast<std::ptrdiff_t>(index * salts);
        opened.salts.insert(opened.salts.end(), first, first + static_cast<std::ptrdiff_t>(salts));
      }
    }
    opened.path = round.committed->tree.path(indices);
  }
  for_columns(parts, pool_, [&](const Part& part, std::size_t first, std::size_t count) {
    const std::size_t width = part.matrix.width();
    const std::size_t matrices = rounds[part.round].committed->extensions.matrices.size();
    std::array<Extension, COLUMNS> values;
    for (std::size_t group = 0; group < place_powers.size(); ++group) {
      sum_rows(part.matrix.elements().data() + first, width, count, height,
               place_powers[group].data(), values.data());
      const std::size_t end = std::min(indices.size(), (group + 1) * TOGETHER);
      for (std::size_t query = group * TOGETHER; query < end; ++query) {
        Field* const row =
            proof.rounds[part.round].rows.data() + (query * matrices + part.number) * width + first;
        for (std::size_t c = 0; c < count; ++c) row[c] = values[c].coordinates[query % TOGETHER];
      }
    }
  });

  for (std::size_t i = 0; i < folds.size(); ++i) {
    for (std::size_t& index : indices) {
      proof.folds[i].siblings.push_back(folds[i].codeword[index ^ 1]);
      index >>= 1;
      const auto first = folds[i].salts.begin() + static_cast<std::ptrdiff_t>(index * salts);
      proof.folds[i].salts.insert(proof.folds[i].salts.end(), first,
                                  first + static_cast<std::ptrdiff_t>(salts));
    }
    proof.folds[i].path = folds[i].tree.path(indices);
  }
  return opening;
}

}  // namespace korvane::stark
