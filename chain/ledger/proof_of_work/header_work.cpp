#include "chain/ledger/proof_of_work/header_work.hpp"

#include "chain/ledger/proof_of_work/light_hash.hpp"
#include "foundation/values/bytes/endian.hpp"

namespace korvane::ledger {

Id pow_hash(const Id& seed, std::uint64_t nonce, std::uint64_t iterations) {
  std::uint8_t number[8];
  store_le(number, nonce);
  Id hash = crypto::Hasher().update(seed).update(number).finish();
  for (std::uint64_t i = 0; i < iterations; ++i) hash = crypto::blake3(hash);
  return hash;
}

Result<bool> proof_of_work::verify(bool randomx, std::uint64_t iterations, const Header& header,
                                   const KeySource& epoch_key) {
  const Id seed = KORVANE_TRY(or_text(header.seed(), "header work input rejected"));
  if (!randomx) return pow_hash(seed, header.nonce, iterations) < header.target;
  const std::optional<Id> key = epoch_key();
  if (!key) return fail("RandomX key ancestor unavailable");
  const Id hash = KORVANE_TRY(light_hash(*key, seed, header.nonce));
  return hash < header.target;
}

}  // namespace korvane::ledger
