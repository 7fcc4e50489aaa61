#include "node/history/capture/materials.hpp"

#include "foundation/crypto/hashing/sha2.hpp"

namespace korvane::history {

using chain_store::HistoryError;
using chain_store::HistoryResult;

namespace {

HistoryResult<Id> digest(const system::PrivateFile& file) {
  crypto::Sha256 hash;
  Bytes piece(std::size_t{1} << 20);
  for (std::uint64_t at = 0;;) {
    const std::size_t read = KORVANE_TRY(
        or_error(system::read_at(file.descriptor(), at, piece), HistoryError::body_unavailable));
    if (read == 0) return hash.finish();
    hash.update(ByteView(piece).first(read));
    at += read;
  }
}

}  // namespace

HistoryResult<Anchor> Materials::anchor(std::uint64_t height, const Id& block_id) const {
  Anchor anchor{height, block_id, {}, {}, {}};
  anchor.certificate = KORVANE_TRY(digest(certificate));
  anchor.witness = KORVANE_TRY(digest(witness));
  anchor.snapshot = KORVANE_TRY(digest(snapshot));
  return anchor;
}

}  // namespace korvane::history
