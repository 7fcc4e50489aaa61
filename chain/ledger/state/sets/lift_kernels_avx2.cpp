#include <immintrin.h>

#include "chain/ledger/state/sets/lift_kernels.hpp"

namespace korvane::ledger {
namespace {

using V = std::uint32_t __attribute__((vector_size(32)));

template <unsigned K>
inline V rotated(V a) {
  if constexpr (K % 8 == 0) {  // rotates by whole bytes
    constexpr char B = K / 8;
    constexpr auto from = [](char to) { return static_cast<char>((to & ~3) | ((to + B) & 3)); };
    return V(_mm256_shuffle_epi8(
        __m256i(a),
        _mm256_broadcastsi128_si256(_mm_setr_epi8(
            from(0), from(1), from(2), from(3), from(4), from(5), from(6), from(7), from(8),
            from(9), from(10), from(11), from(12), from(13), from(14), from(15)))));
  } else {
    return a >> K | a << (32 - K);
  }
}

#include "chain/ledger/state/sets/lift_lanes.hpp"

}  // namespace

const LiftKernels AVX2_LIFT = {LANES, lift};

}  // namespace korvane::ledger
