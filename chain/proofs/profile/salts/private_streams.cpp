#include "chain/proofs/profile/salts/private_streams.hpp"

#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/secret.hpp"

namespace korvane::proofs {
namespace {

// Separate contexts keep the three streams different, even if the entropy source repeats itself.
const crypto::HashContext MASKS("pelmira native hiding v2 private polynomial masks");
const crypto::HashContext INPUT_SALTS("pelmira native hiding v2 private input leaf salts");
const crypto::HashContext FOLD_SALTS("pelmira native hiding v2 private FRI leaf salts");

}  // namespace

std::expected<stark::HidingScheme::Streams, EntropyError> streams_from_os(EntropySource source) {
  constexpr std::size_t SEED = 32;
  SecretArray<3 * SEED> entropy;
  if (!source(entropy.view())) return std::unexpected(EntropyError::unavailable);
  const std::span<const std::uint8_t, 3 * SEED> drawn = entropy.view();
  SecretArray<SEED> masks, input_salts, fold_salts;
  MASKS.start().update(drawn.first<SEED>()).finish_into(masks.view());
  INPUT_SALTS.start().update(drawn.subspan<SEED, SEED>()).finish_into(input_salts.view());
  FOLD_SALTS.start().update(drawn.last<SEED>()).finish_into(fold_salts.view());
  return stark::HidingScheme::Streams(masks.view(), input_salts.view(), fold_salts.view());
}

}  // namespace korvane::proofs
