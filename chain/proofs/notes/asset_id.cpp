#include "chain/proofs/notes/asset_id.hpp"

namespace korvane::proofs {

std::array<Field, LIMBS> limbs(std::uint64_t number) {
  std::array<Field, LIMBS> result;
  for (std::size_t i = 0; i < LIMBS; ++i) result[i] = Field(number >> (LIMB_BITS * i) & 0xffff);
  return result;
}

std::array<Field, ASSET_LIMBS> byte_limbs(std::span<const std::uint8_t, 32> bytes) {
  std::array<Field, ASSET_LIMBS> result;
  for (std::size_t i = 0; i < ASSET_LIMBS; ++i) {
    result[i] = Field(bytes[2 * i] + 256u * bytes[2 * i + 1]);
  }
  return result;
}

}  // namespace korvane::proofs
