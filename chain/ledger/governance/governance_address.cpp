#include "chain/ledger/governance/governance_address.hpp"

namespace korvane::ledger {

GovernanceAddress encode_address(const proofs::PaymentAddress& address) {
  GovernanceAddress result;
  const auto owner = address.owner().to_bytes();
  std::ranges::copy(address.encapsulation_key(), std::ranges::copy(owner, result.begin()).out);
  return result;
}

Result<proofs::PaymentAddress> decode_address(ByteView bytes) {
  if (bytes.size() != GovernanceAddress::size()) return fail("governance address length invalid");
  const auto owner = proofs::Digest::from_bytes(bytes.first<proofs::Digest::BYTES>());
  if (!owner) return fail("governance address owner is noncanonical");
  const auto key = fixed_bytes<1184>(bytes.last<1184>());
  return or_text(proofs::PaymentAddress::create(*owner, key),
                 "governance address ML-KEM key invalid");
}

}  // namespace korvane::ledger
