#include <algorithm>

#include "chain/stark/commitment/folding.hpp"
#include "chain/stark/commitment/hiding_scheme.hpp"
#include "chain/stark/commitment/points.hpp"
#include "chain/stark/field/kernels.hpp"

namespace korvane::stark {
namespace {

// Returns whether all lengths are those on which the rest of the verifier relies. The decoder has
// checked them, too, but not every proof comes from it.
bool has_right_lengths(std::span<const ClaimedRound> rounds, const OpeningProof& proof,
                       const Parameters& parameters, unsigned log_height) {
  const auto cap_size = [](unsigned cap_height, unsigned log_leaves) {
    return std::size_t{1} << std::min(cap_height, log_leaves);
  };
  const unsigned log_rows = log_height + parameters.log_blowup;
  if (log_height == 0 || log_rows > Field::TWO_ADICITY) return false;
  if (proof.rounds.size() != rounds.size() || proof.folds.size() != log_height) return false;
  const std::size_t queries = parameters.num_queries;
  for (std::size_t i = 0; i < rounds.size(); ++i) {
    const ClaimedRound& round = rounds[i];
    const OpeningProof::Round& opened = proof.rounds[i];
    if (round.cap.size() != cap_size(INPUT_CAP_HEIGHT, log_rows) ||
        round.values.size() != round.matrices * round.width * round.points.size() ||
        opened.rows.size() != queries * round.matrices * round.width ||
        opened.salts.size() != queries * round.matrices * parameters.salt_elements) {
      return false;
    }
  }
  for (std::size_t i = 0; i < proof.folds.size(); ++i) {
    const OpeningProof::Fold& fold = proof.folds[i];
    if (fold.cap.size() != cap_size(FOLD_CAP_HEIGHT, log_rows - 1 - static_cast<unsigned>(i)) ||
        fold.siblings.size() != queries ||
        fold.salts.size() != queries * parameters.salt_elements) {
      return false;
    }
  }
  return true;
}

// Returns the hashes of a round's leaves, one for each query. A leaf holds for each matrix its row
// and the row's salts.
std::vector<Digest> round_leaves(const ClaimedRound& round, const OpeningProof::Round& opened,
                                 const Parameters& parameters, const LeafHash& leaf_hash) {
  const std::size_t salts = parameters.salt_elements;
  std::vector<Field> leaves;
  leaves.reserve(opened.rows.size() + opened.salts.size());
  for (std::size_t i = 0; i < parameters.num_queries * round.matrices; ++i) {
    const auto row = std::span(opened.rows).subspan(i * round.width, round.width);
    const auto salt = std::span(opened.salts).subspan(i * salts, salts);
    leaves.insert(leaves.end(), row.begin(), row.end());
    leaves.insert(leaves.end(), salt.begin(), salt.end());
  }
  std::vector<Digest> digests(parameters.num_queries);
  leaf_hash.hash(leaves, round.matrices * (round.width + salts), digests);
  return digests;
}

// Returns the combination of all columns at the queries, to which the prover has committed: the sum
// over all matrices, points and columns of φ^e · (column − claimed value)/(x − point), where e
// numbers the terms.
std::vector<Extension> combine(std::span<const ClaimedRound> rounds, const OpeningProof& proof,
                               std::span<const Field> places, const Extension& phi) {
  struct Point {
    Extension point;
    std::vector<Extension> sums;  // sums of the numerators, one for each query
  };
  std::vector<Point> points;
  std::size_t widest = 0;
  for (const ClaimedRound& round : rounds) widest = std::max(widest, round.width);
  const std::vector<Extension> phi_powers = powers(phi, widest + 1);

  Extension offset(Field(1));
  std::vector<Extension> columns(places.size());
  for (std::size_t r = 0; r < rounds.size(); ++r) {
    const ClaimedRound& round = rounds[r];
    const auto used = std::span(phi_powers).first(round.width);
    for (std::size_t matrix = 0; matrix < round.matrices; ++matrix) {
      sum_columns(proof.rounds[r].rows.data() + matrix * round.width, round.matrices * round.width,
                  round.width, places.size(), used.data(), columns.data());
      for (std::size_t z = 0; z < round.points.size(); ++z) {
        const auto values =
            round.values.subspan((matrix * round.points.size() + z) * round.width, round.width);
        Extension claimed;
        for (std::size_t c = 0; c < round.width; ++c) claimed += used[c] * values[c];
        auto at = std::ranges::find(points, round.points[z], &Point::point);
        if (at == points.end()) {
          at = points.insert(at, Point{round.points[z], std::vector<Extension>(places.size())});
        }
        for (std::size_t q = 0; q < places.size(); ++q) {
          at->sums[q] += offset * (columns[q] - claimed);
        }
        offset *= phi_powers[round.width];
      }
    }
  }

  std::vector<Extension> combined(places.size());
  for (const Point& point : points) {
    for (std::size_t q = 0; q < places.size(); ++q) {
      combined[q] += point.sums[q] * (Extension(places[q]) - point.point).inverse();
    }
  }
  return combined;
}

}  // namespace

Result<> HidingScheme::verify(std::span<const ClaimedRound> rounds, const OpeningProof& proof,
                              unsigned log_height, Challenger& challenger) const {
  if (!has_right_lengths(rounds, proof, parameters_, log_height)) {
    return fail("the proof has a wrong length");
  }
  for (const ClaimedRound& round : rounds) challenger.observe(round.values);
  if (!challenger.check_work(parameters_.batch_pow_bits, proof.batch_work)) {
    return fail("the batch work is missing");
  }
  const Extension phi = challenger.sample_extension();
  std::vector<Extension> challenges;
  for (const OpeningProof::Fold& fold : proof.folds) {
    challenger.observe(fold.cap);
    if (!challenger.check_work(parameters_.commit_pow_bits, fold.work)) {
      return fail("the work of a fold is missing");
    }
    challenges.push_back(challenger.sample_extension());
  }
  challenger.observe(proof.final_value);
  for (std::size_t i = 0; i < proof.folds.size(); ++i) challenger.observe(Field(1));
  if (!challenger.check_work(parameters_.query_pow_bits, proof.query_work)) {
    return fail("the query work is missing");
  }

  unsigned log_rows = log_height + parameters_.log_blowup;
  std::vector<std::size_t> indices(parameters_.num_queries);
  std::vector<Field> places;
  for (std::size_t& index : indices) {
    index = challenger.sample_bits(log_rows);
    places.push_back(row_point(index, log_rows));
  }
  for (std::size_t i = 0; i < rounds.size(); ++i) {
    const OpeningProof::Round& opened = proof.rounds[i];
    if (!authenticates(opened.path, indices,
                       round_leaves(rounds[i], opened, parameters_, *leaf_hash_), log_rows,
                       rounds[i].cap)) {
      return fail("an opened row is not the committed one");
    }
  }

  std::vector<Extension> entries = combine(rounds, proof, places, phi);
  const std::size_t salts = parameters_.salt_elements;
  const std::size_t leaf_width = 2 * Extension::DEGREE + salts;
  std::vector<Field> leaves(indices.size() * leaf_width);
  std::vector<Digest> digests(indices.size());
  for (std::size_t i = 0; i < proof.folds.size(); ++i, --log_rows) {
    const OpeningProof::Fold& opened = proof.folds[i];
    const Field inverse_root = root_of_unity(log_rows).inverse();
    for (std::size_t q = 0; q < indices.size(); ++q) {
      Extension first = entries[q], second = opened.siblings[q];
      if (indices[q] % 2 != 0) std::swap(first, second);
      indices[q] >>= 1;
      const auto leaf = leaves.begin() + static_cast<std::ptrdiff_t>(q * leaf_width);
      const auto salt =
          std::ranges::copy(second.coordinates, std::ranges::copy(first.coordinates, leaf).out).out;
      std::copy_n(opened.salts.begin() + static_cast<std::ptrdiff_t>(q * salts), salts, salt);
      const Field half_inverse =
          Field(2).inverse() * inverse_root.power(reverse_bits(indices[q], log_rows - 1));
      entries[q] = fold(first, second, half_inverse, challenges[i]);
    }
    hash_rows(leaves.data(), leaf_width, leaf_width, indices.size(), digests.data());
    if (!authenticates(opened.path, indices, digests, log_rows - 1, opened.cap)) {
      return fail("an opened fold is not the committed one");
    }
  }
  if (!std::ranges::all_of(entries,
                           [&](const auto& entry) { return entry == proof.final_value; })) {
    return fail("the folds do not end in the final value");
  }
  return {};
}

}  // namespace korvane::stark
