#include "node/publication/checkpoints/checkpoint_terms.hpp"

#include "foundation/values/bytes/writer.hpp"

namespace korvane::publication {

Id PreparationBounds::encode() const {
  ByteWriter writer(Id::size());
  writer.u64(state.snapshot_bytes).u64(state.leaves).u64(state.nullifiers).u64(witness_bytes);
  return fixed_bytes<32>(writer.view().first<32>());
}

}  // namespace korvane::publication
