#include "chain/proofs/profile/salts/private_operations.hpp"

namespace korvane::proofs::gate {

GateError refusal(Phase phase) {
  switch (phase) {
    case Phase::ready:
      return GateError::inactive;
    case Phase::active:
      return GateError::active;
    case Phase::working:
      return GateError::busy;
    case Phase::spent:
      return GateError::spent;
    case Phase::poisoned:
      break;
  }
  return GateError::poisoned;
}

CloseGuard::~CloseGuard() {
  Phase phase = state_;
  while (phase != Phase::spent && phase != Phase::poisoned) {
    if (phase == Phase::working) {
      state_.wait(phase);  // until the operation on another thread ends
      phase = state_;
    } else {
      state_.compare_exchange_weak(phase, Phase::spent);
    }
  }
}

}  // namespace korvane::proofs::gate
