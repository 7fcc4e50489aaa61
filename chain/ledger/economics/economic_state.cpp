#include "chain/ledger/economics/economic_state.hpp"

#include <algorithm>
#include <numeric>

#include "chain/ledger/economics/subsidy.hpp"
#include "foundation/values/bytes/reader.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {
namespace {

constexpr std::array<std::string_view, 3> MAGICS = {"PM2P", "PM2I", "PM2L"};
constexpr std::size_t HEAD_BYTES = 46;
constexpr std::size_t POOL_BYTES = HEAD_BYTES + 16;
constexpr std::size_t ISSUED_BYTES = HEAD_BYTES + 4 * 16;
constexpr std::size_t LOCKED_BYTES = HEAD_BYTES + 16 + 4;  // the component without entries
constexpr std::size_t ENTRY_BYTES = UnlockSchedule::ENTRY_BYTES;
constexpr std::uint64_t MOST_ENTRIES = EconomicState::LONGEST_LOCK;

ByteWriter begin(std::string_view magic, const Id& network, std::uint64_t height,
                 std::size_t expected) {
  ByteWriter writer(expected);
  writer.text(magic).u16(1).bytes(network).u64(height);
  return writer;
}

Result<> increase(U128& total, U128 more, std::string_view overflow) {
  const auto sum = checked_add(total, more);
  if (!sum) return fail(std::string(overflow));
  total = *sum;
  return {};
}

}  // namespace

Result<EconomicState> EconomicState::create(const Id& network) {
  EconomicState state(network, 0);
  KORVANE_TRY(state.validate_totals());
  return state;
}

Result<> EconomicState::validate_totals() const {
  U128 sum = totals_.fund_credit_atoms;
  for (const U128 part :
       {totals_.subsidy_credit_atoms, totals_.holder_pool_atoms, totals_.burned_atoms}) {
    KORVANE_TRY(increase(sum, part, "supply counter overflow"));
  }
  if (network_ == Id{} || totals_.issued_atoms != sum ||
      totals_.locked_reward_atoms > totals_.subsidy_credit_atoms) {
    return fail("invalid subsidy conservation or schedule bounds");
  }
  return {};
}

Result<EconomicState::Prepared> EconomicState::prepare(std::uint64_t next_height, RewardMode mode,
                                                       const FundAllocation& allocation) const {
  if (checked_add(height_, 1) != next_height) return fail("nonconsecutive economic height");
  const std::uint64_t subsidy = block_subsidy(next_height);
  auto rewards = allocate_reward(EconomicsParams(), allocation, next_height, mode, subsidy,
                                 totals_.holder_pool_atoms);
  if (!rewards) return fail(std::string(text(rewards.error())));

  U128 notes = 0;
  for (const RewardNote& note : rewards->notes) notes += note.amount;
  const U128 fund =
      std::accumulate(rewards->fund_credits.begin(), rewards->fund_credits.end(), U128{0});

  EconomicState next(network_, next_height);
  next.totals_ = totals_;
  KORVANE_TRY(increase(next.totals_.issued_atoms, subsidy, "issuance overflow"));
  KORVANE_TRY(increase(next.totals_.burned_atoms, rewards->burn, "burn overflow"));
  KORVANE_TRY(increase(next.totals_.subsidy_credit_atoms, notes, "subsidy credit overflow"));
  KORVANE_TRY(increase(next.totals_.fund_credit_atoms, fund, "fund credit overflow"));
  next.totals_.holder_pool_atoms = rewards->next_pool;

  // What unlocks with this block leaves the schedule before the block's own notes enter.
  next.schedule_ = schedule_;
  next.totals_.locked_reward_atoms -= next.schedule_.advance();
  KORVANE_TRY(increase(next.totals_.locked_reward_atoms, notes, "locked subsidy overflow"));
  for (const RewardNote& note : rewards->notes) {
    if (!next.schedule_.add(note.unlock_height, note.amount)) {
      return fail("unlock schedule overflow");
    }
  }
  KORVANE_TRY(next.validate_totals());
  return Prepared{std::move(next), *std::move(rewards)};
}

Result<> EconomicState::verify_fund_entitlement(U128 credited_total) const {
  if (credited_total != totals_.fund_credit_atoms) {
    return fail("fund entitlement differs from subsidy credits");
  }
  return {};
}

EconomicState::Parts EconomicState::component_bytes() const {
  ByteWriter pool = begin(MAGICS[0], network_, height_, POOL_BYTES);
  pool.u128(totals_.holder_pool_atoms);
  ByteWriter issued = begin(MAGICS[1], network_, height_, ISSUED_BYTES);
  issued.u128(totals_.issued_atoms).u128(totals_.burned_atoms);
  issued.u128(totals_.subsidy_credit_atoms).u128(totals_.fund_credit_atoms);
  const std::size_t entries = schedule_.size();
  ByteWriter locked = begin(MAGICS[2], network_, height_, LOCKED_BYTES + ENTRY_BYTES * entries);
  locked.u128(totals_.locked_reward_atoms).u32(narrow<std::uint32_t>(entries));
  Bytes locked_bytes = std::move(locked).take();
  locked_bytes.resize(LOCKED_BYTES + ENTRY_BYTES * entries);
  schedule_.encode_to(locked_bytes.data() + LOCKED_BYTES);
  return {std::move(pool).take(), std::move(issued).take(), std::move(locked_bytes)};
}

Result<EconomicState> EconomicState::from_components(const Id& expected_network,
                                                     std::uint64_t expected_height,
                                                     const std::array<ByteView, 3>& parts) {
  if (parts[0].size() != POOL_BYTES || parts[1].size() != ISSUED_BYTES ||
      parts[2].size() < LOCKED_BYTES ||
      parts[2].size() > LOCKED_BYTES + ENTRY_BYTES * MOST_ENTRIES) {
    return fail("invalid bounded economic component length");
  }
  if (expected_network == Id{}) return fail("invalid economic network binding");
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const ByteWriter head = begin(MAGICS[i], expected_network, expected_height, HEAD_BYTES);
    if (!equal(parts[i].first<HEAD_BYTES>(), head.view())) {
      return fail("economic component network or height differs");
    }
  }

  // The lengths were checked above, so these readers never run out of bytes.
  ByteReader pool(parts[0].subspan(HEAD_BYTES), "");
  ByteReader issued(parts[1].subspan(HEAD_BYTES), "");
  ByteReader locked(parts[2].subspan(HEAD_BYTES), "");
  EconomicState state(expected_network, expected_height);
  state.totals_.holder_pool_atoms = KORVANE_TRY(pool.u128());
  state.totals_.issued_atoms = KORVANE_TRY(issued.u128());
  state.totals_.burned_atoms = KORVANE_TRY(issued.u128());
  state.totals_.subsidy_credit_atoms = KORVANE_TRY(issued.u128());
  state.totals_.fund_credit_atoms = KORVANE_TRY(issued.u128());
  state.totals_.locked_reward_atoms = KORVANE_TRY(locked.u128());
  const std::uint32_t count = KORVANE_TRY(locked.u32());
  if (locked.remaining() != ENTRY_BYTES * std::uint64_t{count}) {
    return fail("invalid bounded unlock schedule count");
  }
  std::vector<Unlock> entries(count);
  std::uint64_t previous = 0;
  for (Unlock& unlock : entries) {
    unlock.height = KORVANE_TRY(locked.u64());
    unlock.atoms = KORVANE_TRY(locked.u128());
    if (unlock.height <= previous) return fail("noncanonical unlock schedule ordering");
    previous = unlock.height;
  }
  KORVANE_TRY(state.validate_totals());
  U128 sum = 0;
  for (const Unlock& unlock : entries) {
    if (unlock.height <= expected_height || unlock.height - expected_height > LONGEST_LOCK ||
        unlock.atoms == 0) {
      return fail("invalid future unlock schedule");
    }
    KORVANE_TRY(increase(sum, unlock.atoms, "unlock schedule sum overflow"));
  }
  if (sum != state.totals_.locked_reward_atoms ||
      (expected_height == 0 && (state.totals_.issued_atoms != 0 || sum != 0))) {
    return fail("locked subsidy or genesis state differs");
  }
  state.schedule_ = UnlockSchedule(expected_height, entries);
  return state;
}

}  // namespace korvane::ledger
