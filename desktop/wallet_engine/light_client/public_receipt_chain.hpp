#pragma once

#include "desktop/wallet_engine/light_client/header_history.hpp"

namespace korvane::wallet_engine {

// Follows the chain without any keys, and keeps the hash of each header's proof of work. Wallets on
// this machine need not check it again.
class PublicReceiptChain {
 public:
  static Result<PublicReceiptChain> create(ByteView genesis, const Id& pinned_id);

  const HeaderHistory& history() const { return history_; }
  const ledger::HeaderTip& tip() const { return tip_; }
  const std::vector<Id>& work_hashes() const { return work_hashes_; }  // from height 1 on

  // The next block. `attested_work` comes from `HeaderHistory::attest_work`. A failure changes
  // nothing.
  Result<> append(ByteView header, ByteView receipt, std::uint64_t local_time,
                  const std::optional<Id>& attested_work = std::nullopt);

 private:
  explicit PublicReceiptChain(const ledger::Genesis& genesis)
      : history_(genesis), tip_(ledger::HeaderTip::genesis(history_.rules())) {}

  HeaderHistory history_;
  ledger::HeaderTip tip_;
  std::vector<Id> work_hashes_;
};

}  // namespace korvane::wallet_engine
