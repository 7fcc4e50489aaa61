#include "chain/proofs/profile/salts/private_operations.hpp"

namespace korvane::proofs::gate {

OwnerError refusal(Phase phase) {
  switch (phase) {
    case Phase::ready:
      return OwnerError::inactive;
    case Phase::active:
      return OwnerError::active;
    case Phase::working:
      return OwnerError::busy;
    case Phase::spent:
      return OwnerError::spent;
    case Phase::poisoned:
      break;
  }
  return OwnerError::poisoned;
}

Close::~Close() {
  Phase phase = state_;
  while (phase != Phase::spent && phase != Phase::poisoned) {
    if (phase == Phase::working) {
      state_.wait(phase);  // for the one operation that still runs on another thread
      phase = state_;
    } else {
      state_.compare_exchange_weak(phase, Phase::spent);
    }
  }
}

}  // namespace korvane::proofs::gate
