#include "chain/stark/commitment/salts.hpp"

#include <algorithm>

#include "chain/stark/field/kernels.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::stark {
namespace {

constexpr std::size_t BLOCKS_PER_PIECE = 32;
constexpr std::size_t MOST_PIECE_ELEMENTS = 16 * BLOCKS_PER_PIECE;
using Piece = std::array<Field, MOST_PIECE_ELEMENTS>;

// Makes the elements of one piece and returns their number.
std::size_t make_piece(const SecretVector<std::uint32_t>& key, std::uint64_t first_block,
                       Field* elements) {
  return make_random_elements(std::span<const std::uint32_t, 8>(key.data(), 8), first_block,
                              BLOCKS_PER_PIECE, elements);
}

}  // namespace

void Salts::read(std::size_t first, std::span<Field> elements) const {
  if (elements.empty()) return;
  first += skipped_;
  auto piece =
      static_cast<std::size_t>(std::ranges::upper_bound(starts_, first) - starts_.begin()) - 1;
  Piece made;
  for (; !elements.empty(); ++piece) {
    const std::uint64_t block = first_block_ + piece * BLOCKS_PER_PIECE;
    if (first == starts_[piece] && elements.size() >= MOST_PIECE_ELEMENTS) {
      const std::size_t count = make_piece(*key_, block, elements.data());
      elements = elements.subspan(count);
      first += count;
      continue;
    }
    const std::size_t kept = make_piece(*key_, block, made.data()) - (first - starts_[piece]);
    const std::size_t count = std::min(kept, elements.size());
    std::copy_n(made.data() + (first - starts_[piece]), count, elements.data());
    elements = elements.subspan(count);
    first += count;
  }
}

SaltStream::SaltStream(std::span<const std::uint8_t, 32> seed) {
  SecretVector<std::uint32_t> key(8);
  for (std::size_t i = 0; i < key.size(); ++i) key[i] = load_le<std::uint32_t>(seed.data() + 4 * i);
  key_ = std::make_shared<const SecretVector<std::uint32_t>>(std::move(key));
}

Salts SaltStream::take(std::size_t count, WorkerPool& pool) {
  constexpr std::size_t PIECES_PER_TASK = 64;
  Salts salts;
  salts.key_ = key_;
  salts.first_block_ = next_block_;
  salts.skipped_ = skipped_;
  salts.starts_ = {0};
  const std::size_t end = skipped_ + count;
  while (salts.starts_.back() < end) {
    const std::size_t known = salts.starts_.size();
    const std::size_t pieces =
        (end - salts.starts_.back() + MOST_PIECE_ELEMENTS - 1) / MOST_PIECE_ELEMENTS;
    salts.starts_.resize(known + pieces);
    pool.parallel_for((pieces + PIECES_PER_TASK - 1) / PIECES_PER_TASK, [&](std::size_t task) {
      Piece made;
      const std::size_t last = std::min(pieces, (task + 1) * PIECES_PER_TASK);
      for (std::size_t i = task * PIECES_PER_TASK; i < last; ++i) {
        salts.starts_[known + i] =
            make_piece(*key_, next_block_ + (known - 1 + i) * BLOCKS_PER_PIECE, made.data());
      }
    });
    for (std::size_t i = known; i < salts.starts_.size(); ++i) {
      salts.starts_[i] += salts.starts_[i - 1];
    }
  }
  // The next call begins in the last piece that this one uses. Later pieces were not needed.
  const auto last = std::ranges::lower_bound(salts.starts_, end) - salts.starts_.begin() - 1;
  if (last >= 0) {
    next_block_ += static_cast<std::uint64_t>(last) * BLOCKS_PER_PIECE;
    skipped_ = end - salts.starts_[static_cast<std::size_t>(last)];
  }
  return salts;
}

}  // namespace korvane::stark
