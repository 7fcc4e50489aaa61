#include "chain/ledger/assets/issuance_config.hpp"

#include "chain/stark/field/digest.hpp"

namespace korvane::ledger {

Result<> IssuanceConfig::validate() const {
  if (!stark::Digest::from_bytes(fee_owner.bytes)) return fail("invalid issuance fund owner");
  if (fee_owner == FixedBytes<48>{} || metadata_limit < 1 || metadata_limit > 256 ||
      block_limit < 1 || block_limit > 4) {
    return fail("invalid explicit engineering issuance configuration");
  }
  return {};
}

}  // namespace korvane::ledger
