#pragma once

#include <optional>
#include <span>
#include <vector>

#include "chain/ledger/headers/header_rules.hpp"
#include "chain/ledger/receipts/history_context.hpp"
#include "foundation/concurrency/threads/worker_pool.hpp"

namespace korvane::wallet_engine {

// The headers that a wallet has checked, from height 1 on, and the network that they belong to. The
// tip is the caller's: it is part of what he knows of the chain.
class HeaderHistory {
 public:
  explicit HeaderHistory(const ledger::Genesis& genesis);

  // The same network's, without any headers.
  HeaderHistory before_first() const { return HeaderHistory(context_, rules_); }

  const ledger::HistoryContext& context() const { return context_; }
  const ledger::HeaderRules& rules() const { return rules_; }
  const std::vector<ledger::Header>& headers() const { return headers_; }

  // At height 0 that of the genesis.
  Result<Id> id_at(std::uint64_t height) const;
  // Whether this block, which is not the genesis, is part of the chain.
  bool contains(std::uint64_t height, const Id& block_id) const;

  struct Checked {
    ledger::Header header;
    Id work_hash;
  };
  // The header that shall become the tip, as it arrives. `attested_work` is the hash that its proof
  // of work was found to have on this machine before; without it the proof is checked, which takes
  // long.
  Result<Checked> check_next(const ledger::HeaderTip& tip, ByteView header,
                             std::uint64_t local_time,
                             const std::optional<Id>& attested_work) const;
  // The proof of work of the next headers, side by side: what `check_next` takes for each of them.
  // Never call it from a job of a pool.
  Result<std::vector<Id>> attest_work(const ledger::HeaderTip& tip,
                                      std::span<const ledger::Header> next,
                                      std::uint64_t local_time, WorkerPool& pool) const;

  // After this, one header can be added, and that cannot fail.
  void make_room();
  void add(const ledger::Header& header) noexcept { headers_.push_back(header); }

 private:
  HeaderHistory(const ledger::HistoryContext& context, const ledger::HeaderRules& rules)
      : context_(context), rules_(rules) {}

  ledger::HistoryContext context_;
  ledger::HeaderRules rules_;
  std::vector<ledger::Header> headers_;
};

}  // namespace korvane::wallet_engine
