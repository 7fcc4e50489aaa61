#pragma once

#include <cstdint>

namespace korvane::publication {

// Why saved checkpoints could not be compared with the chain, for the node's status.
enum class RetainedError : std::uint8_t {
  generation_changed,
  cursor_malformed,
  signature_invalid,
  native_snapshot_mismatch,
  reuse_owner_changed,
  worker_unavailable,
  cancelled,
  artifact_read_failed,
  material_changed,
  context_invalid,
};

}  // namespace korvane::publication
