#include "chain/stark/commitment/leaf_hash.hpp"

#include <algorithm>

#include "chain/stark/field/kernels.hpp"

namespace korvane::stark {

void SpongeLeafHash::hash(std::span<const Field> rows, std::size_t width,
                          std::span<Digest> digests) const {
  hash_rows(rows.data(), width, width, digests.size(), digests.data());
}

ShakeLeafHash::ShakeLeafHash(std::span<const std::uint8_t, HEADER_BYTES> header) {
  std::ranges::copy(header, header_.begin());
}

void ShakeLeafHash::hash(std::span<const Field> rows, std::size_t width,
                         std::span<Digest> digests) const {
  hash_rows_shake(header_, rows.data(), width, width, digests.size(), digests.data());
}

}  // namespace korvane::stark
