#include "chain/proofs/notes/note.hpp"

#include <algorithm>

namespace korvane::proofs {

std::array<Block, 5> Note::blocks() const {
  std::array<Block, 5> result{owner.elements, {}, {}, rho.elements, rseed.elements};
  const auto asset = asset_id.limbs();
  std::ranges::copy(limbs(value), result[1].begin());
  std::ranges::copy(limbs(unlock_height), result[1].begin() + 4);
  std::copy(asset.begin(), asset.begin() + 4, result[1].begin() + 8);
  std::copy(asset.begin() + 4, asset.end(), result[2].begin());
  return result;
}

}  // namespace korvane::proofs
