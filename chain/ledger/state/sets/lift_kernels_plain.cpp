#include "chain/ledger/state/sets/lift_kernels.hpp"

namespace korvane::ledger {
namespace {

using V = std::uint32_t __attribute__((vector_size(16)));

template <unsigned K>
inline V rotated(V a) {
  return a >> K | a << (32 - K);
}

#include "chain/ledger/state/sets/lift_lanes.hpp"

}  // namespace

const LiftKernels PLAIN_LIFT = {LANES, lift};

}  // namespace korvane::ledger
