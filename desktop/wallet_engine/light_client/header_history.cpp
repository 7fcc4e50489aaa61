#include "desktop/wallet_engine/light_client/header_history.hpp"

#include <algorithm>

#include "chain/ledger/headers/light_client.hpp"
#include "chain/ledger/limits.hpp"
#include "chain/ledger/snapshots/genesis_header_rules.hpp"

namespace korvane::wallet_engine {

HeaderHistory::HeaderHistory(const ledger::Genesis& genesis)
    : context_(genesis), rules_(ledger::header_rules(genesis)) {}

Result<Id> HeaderHistory::id_at(std::uint64_t height) const {
  if (height == 0) return context_.genesis_id;
  if (height > headers_.size()) return fail("zer2 cached receipt height absent");
  return or_text(headers_[height - 1].id(), "zer2 cached receipt identity rejected");
}

bool HeaderHistory::contains(std::uint64_t height, const Id& block_id) const {
  return height != 0 && id_at(height) == block_id;
}

Result<HeaderHistory::Checked> HeaderHistory::check_next(
    const ledger::HeaderTip& tip, ByteView header, std::uint64_t local_time,
    const std::optional<Id>& attested_work) const {
  if (headers_.size() >= ledger::GREATEST_HEIGHT) {
    return fail("zer2 wallet header capacity exceeded");
  }
  const ledger::Header next = KORVANE_TRY(or_text(ledger::Header::decode(header, rules_.chain_id),
                                                  "zer2 wallet header encoding rejected"));
  KORVANE_TRY(ledger::verify_new_header_shape(rules_, tip, next, local_time));
  if (!attested_work) {
    const Id hash = KORVANE_TRY(ledger::verify_header_work(rules_, headers_, next));
    return Checked{next, hash};
  }
  if (*attested_work >= next.target) return fail("zer2 wallet attested header work rejected");
  return Checked{next, *attested_work};
}

Result<std::vector<Id>> HeaderHistory::attest_work(const ledger::HeaderTip& tip,
                                                   std::span<const ledger::Header> next,
                                                   std::uint64_t local_time,
                                                   WorkerPool& pool) const {
  return ledger::verify_headers(rules_, tip, headers_, next, local_time, pool);
}

void HeaderHistory::make_room() {
  if (headers_.size() == headers_.capacity()) {
    headers_.reserve(std::max<std::size_t>(1024, headers_.size() + headers_.size() / 2));
  }
}

}  // namespace korvane::wallet_engine
