#include "chain/ledger/blocks/block_rules.hpp"

#include <algorithm>
#include <functional>

#include "chain/ledger/economics/fund_allocation.hpp"
#include "foundation/crypto/hashing/blake3.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::ledger {
namespace {

const crypto::HashContext ORDERED_TRANSACTIONS("pelmira native settlement ordered transactions v1");

}  // namespace

Result<> validate_slots(std::size_t count, bool reduced_minimum) {
  if (slots_allowed(count, reduced_minimum)) return {};
  return fail("block slot count must be 64 through 576 in groups of 16");
}

Result<> StatementOrder::check(const Id& next) {
  if (last_ && next <= *last_) {
    return fail("transaction statement IDs must be strictly ascending");
  }
  last_ = next;
  return {};
}

Result<> validate_rewards(proofs::RewardMode mode, std::span<const RewardRecord> rewards) {
  if (rewards.size() != proofs::note_count(mode)) return fail("reward count does not match mode");
  for (std::size_t i = 0; i < rewards.size(); ++i) {
    const FixedBytes<48>& commitment = rewards[i].commitment;
    if (!proofs::Digest::from_bytes(commitment.bytes))
      return fail("noncanonical reward commitment");
    if (std::ranges::any_of(rewards.first(i), [&](const RewardRecord& earlier) {
          return earlier.commitment == commitment;
        })) {
      return fail("duplicate reward commitment");
    }
  }
  return {};
}

Result<> validate_fund_spends(std::span<const FundSpend> payouts) {
  const bool ascending = std::ranges::adjacent_find(payouts, std::ranges::greater_equal(),
                                                    &FundSpend::account) == payouts.end();
  if (payouts.size() > MOST_FUND_PAYOUTS || !ascending ||
      (!payouts.empty() && payouts.back().account >= FundAllocation::MOST_MEMBERS)) {
    return fail("noncanonical fund expenditure list");
  }
  for (const FundSpend& payout : payouts) KORVANE_TRY(payout.note());
  return {};
}

Id ordered_transaction_digest(const Id& network_id, std::uint64_t height,
                              std::span<const Id> statement_ids) {
  std::uint8_t height_bytes[8], count[2];
  store_le(height_bytes, height);
  store_le(count, narrow<std::uint16_t>(statement_ids.size()));
  crypto::Hasher hasher = ORDERED_TRANSACTIONS.start();
  hasher.update(network_id).update(height_bytes).update(count);
  for (const Id& id : statement_ids) hasher.update(id);
  return hasher.finish();
}

}  // namespace korvane::ledger
