#include "chain/ledger/blocks/reward_record.hpp"

#include <algorithm>

namespace korvane::ledger {

FixedBytes<RewardRecord::BYTES> RewardRecord::encode() const {
  FixedBytes<BYTES> result;
  const auto end = std::ranges::copy(commitment, result.begin()).out;
  std::ranges::copy(payment.encode(), end);
  return result;
}

RewardRecord RewardRecord::decode(std::span<const std::uint8_t, BYTES> bytes) {
  return {fixed_bytes(bytes.first<48>()), proofs::PaymentCiphertext::decode(bytes.subspan<48>())};
}

}  // namespace korvane::ledger
