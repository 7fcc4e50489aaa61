#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "chain/stark/commitment/matrix.hpp"

namespace korvane {
class WorkerPool;
}

namespace korvane::stark {

// A stretch of a stream of random elements, which is made again whenever it is read: salts would
// fill more memory than all else in a proof. They may be read on many threads at once.
class Salts {
 public:
  // Elements from `first` on.
  void read(std::size_t first, std::span<Field> elements) const;

 private:
  friend class SaltStream;

  std::shared_ptr<const SecretVector<std::uint32_t>> key_;
  std::uint64_t first_block_ = 0;
  // For each piece of the stream, how many elements are in the pieces before it. Some words of the
  // stream are no elements, so the place of an element cannot be computed.
  std::vector<std::size_t> starts_;
  std::size_t skipped_ = 0;  // elements of the first piece that belong to what was taken before
};

// The stream that RandomElements gives for the same seed. Nobody can copy it.
class SaltStream {
 public:
  explicit SaltStream(std::span<const std::uint8_t, 32> seed);
  SaltStream(SaltStream&&) = default;
  SaltStream& operator=(SaltStream&&) = default;

  // The next `count` elements.
  Salts take(std::size_t count, WorkerPool& pool);

 private:
  std::shared_ptr<const SecretVector<std::uint32_t>> key_;
  std::uint64_t next_block_ = 0;
  std::size_t skipped_ = 0;  // elements of the next piece that are already taken
};

}  // namespace korvane::stark
