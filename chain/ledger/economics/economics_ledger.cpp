#include "chain/ledger/economics/economics_ledger.hpp"

#include "chain/ledger/economics/subsidy.hpp"
#include "foundation/values/bytes/writer.hpp"

namespace korvane::ledger {

EconomicsResult<EconomicsLedger> EconomicsLedger::create(const EconomicsParams& params) {
  KORVANE_TRY(params.validate());
  return EconomicsLedger(params);
}

EconomicsResult<EconomicsLedger> EconomicsLedger::with_fund_allocation(
    FundAllocation allocation) && {
  if (allocation_) return std::unexpected(EconomicsError::invalid_parameters);
  allocation_ = std::move(allocation);
  return std::move(*this);
}

Bytes EconomicsLedger::encode() const {
  const std::size_t members = allocation_ ? allocation_->members() : 0;
  ByteWriter writer;
  writer.u16(allocation_ && allocation_->revised_split() ? 4 : 3).bytes(params_.canonical_bytes());
  writer.u64(0).u64(block_subsidy(1));  // height, subsidy
  writer.u8(allocation_ ? 1 : 0);
  if (allocation_) {
    writer.u16(static_cast<std::uint16_t>(members)).u16(allocation_->remainder_member());
    for (const std::uint16_t share : allocation_->shares_bps()) writer.u16(share);
  }
  writer.bytes(Bytes(5 * 16));                                                           // totals
  writer.u16(static_cast<std::uint16_t>(members)).bytes(Bytes(members * (4 * 16 + 8)));  // balances
  writer.u64(0).u64(0);  // numbers of scheduled unlocks and of cohorts
  return std::move(writer).take();
}

}  // namespace korvane::ledger
